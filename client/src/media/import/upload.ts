import { markRaw, reactive } from 'vue'
import { codeOf, type ErrorRecord } from '#common/errors.ts'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { cameLate, followPath } from '@/core/folders/follow-path.ts'
import { hub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { connectionBack } from '@/core/page/connection-back.ts'
import { connected_as } from '@/core/rights.ts'
import { toast } from '@/core/telling/toasts.ts'
import { explainUpload } from './explain-upload.ts'

/** The names are keys of the texts that tell them. */
export type UploadStatus = 'waiting' | 'sending' | 'creating_thumb' | 'sent' | 'error'

/** What a request fails with when the server's answer never came. */
const losses = ['ERR_NETWORK', 'ERR_BAD_RESPONSE', 'ECONNABORTED', 'ETIMEDOUT']
const MOST_TRIES = 5

/** A transfer that stays silent this long after the connection was renewed still hangs on the old one. */
const SILENCE = 60_000

let count = 0

/** One file on its way into a folder. */
export function createUpload({
  file,
  path,
  additional_meta,
  isTaken,
  is_quiet = false,
}: {
  file: File
  path: ContentPath
  additional_meta?: Fields
  /** Whether a file of the folder is known to come from another upload. */
  isTaken: (meta_filename: string) => boolean
  /** Whoever sends it tells what went wrong. */
  is_quiet?: boolean
}) {
  const upload = reactive({
    /** Phones give many photos the same name. */
    id: ++count,
    file: markRaw(file),
    status: 'waiting' as UploadStatus,
    percentage: undefined as number | undefined,
    /** The new file as the folder store holds it, when it holds its folder. */
    sent_file: undefined as FileRecord | undefined,
    send,
    cancel: () => cancellation?.abort(),
  })
  let cancellation: AbortController | undefined
  const pathNow = followPath(path)

  /** Resolves with the new meta file name. Waits for a connection that breaks, and then goes on. */
  async function send(): Promise<string> {
    const { signal } = (cancellation = new AbortController())
    try {
      return finish(await sendUntilThere(signal))
    } catch (error) {
      if (signal.aborted) rest()
      else fail(error as ErrorRecord)
      throw error
    } finally {
      cancellation = undefined
    }
  }

  async function sendUntilThere(signal: AbortSignal): Promise<FileRecord> {
    for (let tries = 0; ; tries++) {
      const sent_to = pathNow()
      try {
        return await transfer(signal)
      } catch (error) {
        const is_lost = losses.includes(codeOf(error)) || codeOf(error) === 'ERR_CANCELED'
        const came_late = !is_lost && (await cameLate(error, sent_to, pathNow))
        if (signal.aborted || !(is_lost || came_late) || tries === MOST_TRIES) throw error
        if (came_late) continue
      }
      rest()
      await connectionBack({ tries, signal })
      const arrived = !signal.aborted && (await findArrived())
      if (arrived) return arrived
    }
  }

  async function transfer(cancelled: AbortSignal) {
    const handle = new AbortController()
    const abort = () => handle.abort()
    let silence: ReturnType<typeof setTimeout> | undefined
    function listen() {
      clearTimeout(silence)
      silence = setTimeout(abort, SILENCE)
    }
    if (cancelled.aborted) abort()
    cancelled.addEventListener('abort', abort)
    hub.on('socketio.connect', listen)

    upload.status = 'sending'
    upload.percentage = 0
    try {
      const { uploaded_meta } = await api.uploadFile({
        path: pathNow(),
        filename: file.name,
        file,
        additional_meta: {
          ...additional_meta,
          ...(file.lastModified && { $date_created: file.lastModified }),
          ...(connected_as.value && { $authors: [connected_as.value.$path] }),
        },
        abort_signal: handle.signal,
        onProgress({ loaded, total }) {
          if (silence) listen()
          if (!total) return
          upload.percentage = Math.round((loaded * 100) / total)
          // All of it is there; the server makes the thumbnails before it answers.
          if (upload.percentage === 100) upload.status = 'creating_thumb'
        },
      })
      return uploaded_meta
    } finally {
      clearTimeout(silence)
      hub.off('socketio.connect', listen)
      cancelled.removeEventListener('abort', abort)
    }
  }

  /** A file may have arrived although its answer was lost; sent again, it would be there twice. */
  async function findArrived() {
    const folder = await api.getFolder({ path: pathNow() }).catch(() => undefined)
    return folder?.$files?.find(
      ({ $path, $media_filename, $infos, $date_created }) =>
        // the server writes recorded films anew, which have names of their own
        ($infos?.size === file.size || $media_filename === file.name) &&
        $date_created &&
        +new Date($date_created) === file.lastModified &&
        !isTaken(lastSegment($path)),
    )
  }

  function finish({ $path }: FileRecord) {
    upload.status = 'sent'
    upload.percentage = 100
    const folder = api.store[pathNow()]
    if (folder && !Array.isArray(folder))
      upload.sent_file = folder.$files?.find((known) => known.$path === $path)
    return lastSegment($path)
  }

  function rest() {
    upload.status = 'waiting'
    upload.percentage = undefined
  }

  function fail(error: ErrorRecord) {
    upload.status = 'error'
    if (is_quiet) return
    if (error.code === 'file_size_limit_exceeded') toast.error(explainUpload(error)!, { delay: 6000 })
    else toast.error(`${t('media_couldnt_be_sent')}\n${explainUpload(error) ?? file.name}`)
  }

  return upload
}

export type Upload = ReturnType<typeof createUpload>
