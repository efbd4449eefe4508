import type { ErrorCode, ErrorRecord } from '#common/errors.ts'
import { codeOf } from '#common/errors.ts'
import type { ContentPath, Fields, FileRecord, FolderRecord } from '#common/records.ts'
import { parentPath, ROOT } from '#common/paths.ts'
import { makeMediaFileURL } from '../medias/media-urls.ts'
import { explain } from '../telling/explain.ts'
import { toast } from '../telling/toasts.ts'
import { address, inBatches, type Context } from './context.ts'
import { save } from './downloads.ts'
import type { Patience, UploadProgress } from './http.ts'
import { formOf } from './uploads.ts'

export interface Upload {
  path: ContentPath
  filename?: string
  /** Absent for an item that has only fields, among them perhaps the `url` that the server fetches. */
  file?: Blob
  additional_meta?: Fields
  onProgress?: (event: UploadProgress) => void
  abort_signal?: AbortSignal
  /** Waits for a line that breaks; `null` where its maker can go on without. */
  patience?: Patience | null
}

export interface Uploaded {
  uploaded_meta: FileRecord
  meta_filename: string
}

export interface RemovedFiles {
  success: string[]
  failed: { meta_filename: string; code: ErrorCode }[]
}

/** Bytes. Browsers hear that a file is too large only once they have sent all of it: on a slow line, an hour later. */
const large = 20_000_000

export function fileRequests({ http, hub, store, ask, answered }: Context) {
  async function demandSize({ size }: Blob, signal?: AbortSignal) {
    if (size < large) return
    // should nobody answer now, the upload itself waits for the line
    const answer = await http
      .get<FolderRecord>(address(ROOT), { params: { no_files: true }, signal })
      .catch(() => undefined)
    const upload_max_file_size_in_mo = Number(answer?.data.upload_max_file_size_in_mo) || 10_000
    if (size > upload_max_file_size_in_mo * 1_048_576)
      throw {
        code: 'file_size_limit_exceeded',
        err_infos: { upload_max_file_size_in_mo },
      } satisfies ErrorRecord
  }

  async function uploadFile({
    path,
    filename = 'file',
    file,
    additional_meta,
    onProgress,
    abort_signal,
    patience = {},
  }: Upload): Promise<Uploaded> {
    // another folder may take its place while the size is asked for
    const place = address(store.placeNow(path))
    const known = file && http.knownFolder(place)
    if (file) await demandSize(file, abort_signal)
    const body = file ? formOf({ file, filename, additional_meta }) : (additional_meta ?? {})
    const answer = await ask(
      http.post<Uploaded>(`${place}/_upload`, body, {
        onUploadProgress: onProgress,
        signal: abort_signal,
        known,
        patience,
      }),
    )
    const { uploaded_meta: meta } = answer
    // the folder may have moved meanwhile
    store.fileKept({ path_to_folder: parentPath(meta.$path), meta })
    hub.emit('hooks.uploadFile', { path })
    return answer
  }

  async function removeBatch(path: ContentPath, meta_filenames: string[]): Promise<RemovedFiles> {
    return ask(http.post<RemovedFiles>(`${address(path)}/_removefiles`, { meta_filenames }, { stays: true }))
  }

  const getFile = (path: ContentPath, version = '', patience?: Patience) =>
    ask(http.get<FileRecord>(address(path), { params: { version }, patience }))

  return {
    uploadFile,

    /** Waits for no line: whoever begins a text hears at once that it can't, and still has their words. */
    uploadText: ({ content = '', ...upload }: Upload & { filename: string; content?: string }) =>
      uploadFile({ patience: null, ...upload, file: new Blob([content], { type: 'text/plain' }) }),

    /** A file's own record, with names and dates of the earlier versions of a text. */
    getFile: ({ path, patience }: { path: ContentPath; patience?: Patience }) => getFile(path, '', patience),

    /** An earlier version of a text. */
    async getVersion({ path, filename }: { path: ContentPath; filename: string }) {
      const { $archives = [] } = await getFile(path, filename)
      const content = $archives.find((version) => version.filename === filename)?.content
      if (content === undefined) throw { code: 'not_found' } satisfies ErrorRecord
      return content
    },

    /** The text of a media as it lies there: records don't bring long ones along. */
    async getText({
      media,
      bytes,
    }: {
      media: FileRecord
      /** How much of its beginning is enough. */ bytes?: number
    }) {
      const headers: Record<string, string> = bytes ? { Range: `bytes=0-${bytes - 1}` } : {}
      const address = `${makeMediaFileURL(media)}?v=${+new Date(media.$date_modified ?? 0)}`
      return ask(http.get<string>(address, { base_url: '', headers, responseType: 'text' }))
    },

    /** Resolves with the copy's meta file name. With `remove_source` the file itself moves. */
    async copyFile({
      path,
      new_meta = {},
      path_to_destination_folder = '',
      remove_source,
    }: {
      path: ContentPath
      new_meta?: Fields
      path_to_destination_folder?: ContentPath
      remove_source?: boolean
    }) {
      const { meta_filename } = await ask(
        http.post<{ meta_filename: string }>(
          `${address(path)}/_copy`,
          { new_meta, path_to_destination_folder, remove_source },
          { patience: {} },
        ),
      )
      store.outdate(path_to_destination_folder || parentPath(path))
      hub.emit('hooks.copyFile', { path })
      if (remove_source) {
        store.outdate(path)
        hub.emit('hooks.deleteItem', { path })
      }
      return meta_filename
    },

    /** Moves files to their folder's bin. What could not be removed is told, and listed in the answer. */
    async deleteItems({ path, meta_filenames }: { path: ContentPath; meta_filenames: string[] }) {
      const removed: RemovedFiles = { success: [], failed: [] }
      for (const [turn, batch] of inBatches(meta_filenames).entries()) {
        const { success, failed } = await removeBatch(path, batch).catch((error) => {
          if (turn === 0) throw error
          return {
            success: [],
            failed: batch.map((meta_filename) => ({ meta_filename, code: codeOf(error) })),
          }
        })
        removed.success.push(...success)
        removed.failed.push(...failed)
      }
      const { failed } = removed
      store.outdate(path)
      const reasons = new Set(failed.map(({ code }) => explain(code)))
      if (reasons.size) toast.error([`${failed.length} file(s) could not be deleted.`, ...reasons].join('\n'))
      hub.emit('hooks.deleteItems', { path, ...removed })
      return removed
    },

    async downloadSources({ path, meta_filenames }: { path: ContentPath; meta_filenames: string[] }) {
      const batches = meta_filenames.length ? inBatches(meta_filenames) : [[]]
      for (const batch of batches) {
        const answer = await answered(
          http.post<Blob>(
            `${address(path)}/_downloadSources`,
            { meta_filenames: batch },
            { responseType: 'blob' },
          ),
        )
        save(answer, 'sources.zip')
      }
    },

    async regenerateThumbs({ path }: { path: ContentPath }) {
      const answer = await ask(http.patch<{ status: string }>(`${address(path)}/_regenerateThumbs`))
      hub.emit('hooks.regenerateThumbs', { path })
      return answer
    },
  }
}
