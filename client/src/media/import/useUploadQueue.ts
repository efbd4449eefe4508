import { computed, onScopeDispose, ref } from 'vue'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { followPath } from '@/core/folders/follow-path.ts'
import { keepSending } from '@/core/page/sending.ts'
import { isOwn } from '@/core/rights.ts'
import { createUpload, type Upload } from './upload.ts'

/** Sends files to a folder one after another, each on a row that can be skipped or tried again. */
export function useUploadQueue({
  files,
  path,
  additional_meta,
}: {
  files: File[]
  path: ContentPath
  additional_meta?: Fields
}) {
  /** The meta file names of what arrived, in the order in which it did. */
  const added: string[] = []
  const pathNow = followPath(path)
  const uploads = ref<Upload[]>(files.map((file) => createUpload({ file, pathNow, additional_meta })))
  const left_to_send = computed(() => uploads.value.filter(({ status }) => status !== 'sent').length)
  let is_stopped = false
  const { run } = keepSending(
    () => !is_stopped && uploads.value.some(({ status }) => !['sent', 'error'].includes(status)),
    sendAll,
  )

  /** Also those that wait for a connection: the queue leaves a file that is tried again to its own retry. */
  const on_their_way = new Set<number>()

  async function send(upload: Upload) {
    on_their_way.add(upload.id)
    // The row itself tells what went wrong.
    const meta_filename = await upload.send().catch(() => undefined)
    on_their_way.delete(upload.id)
    if (meta_filename) added.push(meta_filename)
  }

  async function sendAll() {
    while (!is_stopped) {
      const next = uploads.value.find(({ id, status }) => status === 'waiting' && !on_their_way.has(id))
      // whoever may not add somebody else's film would wait for all of it again at each logout
      if (!next || (!isOwn(next) && next.sent_as === api.tokenpath.token_path)) return
      await send(next)
      // refused until somebody logs in, or gives the new password of the place
      if (next.status === 'waiting' && uploads.value.includes(next)) return
    }
  }

  function remove(upload: Upload) {
    uploads.value = uploads.value.filter(({ id }) => id !== upload.id)
    upload.cancel()
  }

  function stop() {
    is_stopped = true
    for (const upload of uploads.value) upload.cancel()
  }
  // The page of a private project ends with a login: the files go on without their rows.
  onScopeDispose(run)

  /** Outside the queue, which takes it back should it have to wait for a login. */
  const retry = (upload: Upload) => send(upload).then(run)

  return { uploads, added, left_to_send, run, retry, remove, stop }
}
