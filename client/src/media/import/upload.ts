import { markRaw, reactive } from 'vue'
import type { ErrorRecord } from '#common/errors.ts'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import type { Followed } from '@/core/folders/follow-path.ts'
import { t } from '@/core/i18n/index.ts'
import { saveBeforeReload } from '@/core/page/late.ts'
import { waitsForLogin } from '@/core/rights.ts'
import { toast } from '@/core/telling/toasts.ts'
import { wait } from '@/core/values/wait.ts'
import { explainUpload } from './explain-upload.ts'

/** The names are keys of the texts that tell them. */
export type UploadStatus = 'waiting' | 'sending' | 'creating_thumb' | 'sent' | 'error'

let count = 0

/** What uploads of this page became: none takes another's file for its own. */
const arrived = new Set<ContentPath>()

/** One file on its way into a folder. */
export function createUpload({
  file,
  pathNow,
  additional_meta,
  is_quiet = false,
  onWait,
}: {
  file: File
  /** Whoever made or chose it knows since when it belongs there: another folder may have the path by now. */
  pathNow: Followed
  additional_meta?: Fields
  /** Whoever sends it tells what went wrong. */
  is_quiet?: boolean
  /** The line is away. */
  onWait?: () => void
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
    /** On a shared tablet, somebody else may be logged in before its turn comes. */
    by: api.tokenpath.token_path,
    /** With whose login it was last sent. */
    sent_as: undefined as string | undefined,
  })
  let cancellation: AbortController | undefined

  /**
   * Resolves with the new meta file name. Waits for a connection that breaks, and then goes on. Whoever logs out waits,
   * too: without their login it may be refused.
   */
  function send(): Promise<string> {
    // The same promise for both: what its sender does next begins before whoever logs out goes on.
    const sending = transfer().finally(() => letGo())
    const letGo = saveBeforeReload(() => sending)
    return sending
  }

  async function transfer(): Promise<string> {
    const { signal } = (cancellation = new AbortController())
    upload.status = 'sending'
    upload.percentage = 0
    upload.sent_as = api.tokenpath.token_path
    try {
      const { uploaded_meta } = await api.uploadFile({
        path: await pathNow.found(),
        filename: file.name,
        file,
        additional_meta: {
          ...(upload.by && { $authors: [upload.by] }),
          ...additional_meta,
          ...(file.lastModified && { $date_created: file.lastModified }),
        },
        abort_signal: signal,
        onProgress({ loaded, total }) {
          upload.status = 'sending'
          if (!total) return
          upload.percentage = Math.round((loaded * 100) / total)
          // All of it is there; the server makes the thumbnails before it answers.
          if (upload.percentage === 100) upload.status = 'creating_thumb'
        },
        patience: { onWait: rest, findArrived },
      })
      return finish(uploaded_meta)
    } catch (error) {
      if (!signal.aborted) fail(error as ErrorRecord)
      throw error
    } finally {
      cancellation = undefined
    }
  }

  /** The server may have been ended before it could answer; sent again, the file would be there twice. */
  async function findArrived(): Promise<unknown> {
    const now = { path: pathNow(), as_stored: true, patience: {} }
    const folder = await api.getFolder(now).catch(() => undefined)
    // What was recorded here is stored with another index, under a name of its own. Two phones may give two photos of one
    // second the same name.
    const is_recorded = ['capture', 'make'].includes(String(additional_meta?.$origin))
    const uploaded_meta = folder?.$files?.find(
      ({ $path, $infos, $date_created, $media_filename }) =>
        ($infos?.size === file.size ||
          ($media_filename && !$infos) ||
          (is_recorded && $media_filename === file.name)) &&
        $date_created &&
        +new Date($date_created) === file.lastModified &&
        !arrived.has($path),
    )
    // after a restart, the server looks into a film before it tells the size
    if (uploaded_meta && !uploaded_meta.$infos) return wait(2000).then(findArrived)
    return uploaded_meta && { uploaded_meta, meta_filename: lastSegment(uploaded_meta.$path) }
  }

  function finish({ $path }: FileRecord) {
    arrived.add($path)
    upload.status = 'sent'
    upload.percentage = 100
    upload.sent_file = api.fileShown($path)
    return lastSegment($path)
  }

  function rest() {
    upload.status = 'waiting'
    upload.percentage = undefined
    onWait?.()
  }

  function fail(error: ErrorRecord) {
    upload.status = waitsForLogin(upload, error) ? 'waiting' : 'error'
    if (is_quiet || upload.status === 'waiting') return
    if (error.code === 'file_size_limit_exceeded') toast.error(explainUpload(error)!, { delay: 6000 })
    else toast.error(`${t('media_couldnt_be_sent')}\n${explainUpload(error) ?? file.name}`)
  }

  return upload
}

export type Upload = ReturnType<typeof createUpload>
