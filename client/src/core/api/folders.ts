import { markFields } from '#common/field-marks.ts'
import type { ListChange } from '#common/list-changes.ts'
import { heard_header, type KnownFolder } from '#common/notices.ts'
import { movedAlong, ROOT } from '#common/paths.ts'
import type { LeftMedias } from '#common/publications.ts'
import type { Bin, ContentPath, Fields, FolderRecord } from '#common/records.ts'
import { mark_header } from '#common/request-marks.ts'
import { apart_header } from '#common/shared-texts.ts'
import { address, type Context } from './context.ts'
import { save } from './downloads.ts'
import { newMark, type Patience, type UploadProgress } from './http.ts'
import { formOf } from './uploads.ts'

type OnProgress = (event: UploadProgress) => void

export interface MetaUpdate {
  status: string
  changed_data: Fields
  path_to_folder?: ContentPath
  path_to_meta?: ContentPath
}

/** Browsers carry 64 kB for all pages that went away. */
const longest_last_words = 60_000

const apart = (is_apart?: boolean): Record<string, string> =>
  is_apart === undefined ? {} : { [apart_header]: is_apart ? 'yes' : 'no' }

export function folderRequests({ http, hub, login, store, ask, answered }: Context) {
  return {
    /** The store's own record, which follows the changes of its room while that is joined. */
    getFolder({
      path,
      no_files = false,
      detailed_infos = false,
      as_stored = no_files || detailed_infos,
      patience,
    }: {
      path: ContentPath
      no_files?: boolean
      /** With its size, for which the server counts all of its files. */
      detailed_infos?: boolean
      /** As the server has it at this moment, whatever the store knows. */
      as_stored?: boolean
      patience?: Patience
    }): Promise<FolderRecord> {
      if (!as_stored) return store.readFolder(path)
      const params = { detailed: detailed_infos || undefined, no_files: no_files || undefined }
      return ask(http.get<FolderRecord>(address(path), { params, patience }))
    },

    /** Where something is by now, in a folder that was known here, or on another page, before. */
    async findPlace({ path, known }: { path: ContentPath; known: KnownFolder }): Promise<ContentPath> {
      const options = { params: { no_files: true }, known, patience: {} }
      const { data, headers } = await answered(http.get<FolderRecord>(address(known.path), options))
      await store.know({ path: data.$path, heard: Number(headers[heard_header]) })
      return movedAlong(path, known.path, data.$path)
    },

    /** The store's own list of the folders of one type. */
    getFolders: ({ path }: { path: ContentPath }): Promise<FolderRecord[]> => store.readFolders(path),

    /** A publication for people who may lack the instance password. */
    async getPublicFolder({ path, superadmintoken }: { path: ContentPath; superadmintoken?: string }) {
      const folder = await ask(
        http.get<FolderRecord>(`${address(path)}/_public`, { params: { superadmintoken } }),
      )
      return store.keepOnce(path, folder)
    },

    getBin: ({ path }: { path: ContentPath }) => ask(http.get<Bin>(`${address(path)}/_bin`)),

    async restoreFromBin({ path }: { path: ContentPath }) {
      const answer = await ask(
        http.post<{ restored_folder_path?: ContentPath; restored_file_path?: ContentPath }>(
          `${address(path)}/_restore`,
        ),
      )
      store.outdate(answer.restored_folder_path ?? answer.restored_file_path ?? path)
      return answer
    },

    /** Resolves with the new folder's slug. */
    async createFolder({
      path,
      additional_meta = {},
      abort_signal,
      patience = {},
    }: {
      path: ContentPath
      additional_meta?: Fields
      abort_signal?: AbortSignal
      /** Waits for a line that breaks; `null` where its maker can go on without. */
      patience?: Patience | null
    }) {
      const { new_folder_slug } = await ask(
        http.post<{ new_folder_slug: string }>(`${address(path)}/_create`, additional_meta, {
          signal: abort_signal,
          patience,
        }),
      )
      store.outdate(path)
      hub.emit('hooks.createFolder', { path })
      return new_folder_slug
    },

    async importFolder({
      path,
      onProgress,
      ...upload
    }: {
      path: ContentPath
      filename: string
      file: Blob
      additional_meta?: Fields
      onProgress?: OnProgress
    }) {
      const { new_folder_meta } = await ask(
        http.post<{ new_folder_meta: FolderRecord }>(`${address(path)}/_import`, formOf(upload), {
          onUploadProgress: onProgress,
          patience: {},
        }),
      )
      store.outdate(new_folder_meta.$path)
      hub.emit('hooks.importFolder', { path })
      return new_folder_meta
    },

    /** Resolves with the copy's path, however long it takes. With `remove_source` the folder itself moves. */
    async copyFolder({
      path,
      new_meta = {},
      path_to_destination_type = '',
      is_copy_or_move = 'copy',
      remove_source,
      onLeft,
    }: {
      path: ContentPath
      new_meta?: Fields
      path_to_destination_type?: ContentPath
      is_copy_or_move?: 'copy' | 'move'
      remove_source?: boolean
      /** Brings along what a publication shows of its project, and hears what a copy has to do without. */
      onLeft?: (left: LeftMedias) => void
    }) {
      const wish = { new_meta, path_to_destination_type, is_copy_or_move, remove_source }
      const { copy_folder_path, left } = await ask(
        http.post<{ copy_folder_path: ContentPath; left?: LeftMedias }>(
          `${address(path)}/_copy`,
          { ...wish, with_medias: onLeft && true },
          { patience: {} },
        ),
      )
      if (left) onLeft?.(left)
      store.outdate(copy_folder_path)
      if (is_copy_or_move === 'move') store.outdate(path)
      hub.emit('hooks.copyFolder', { path, ...(remove_source && { moved_to: copy_folder_path }) })
      return copy_folder_path
    },

    /** Resolves with the remix's path. */
    async remixFolder({
      path,
      new_meta = {},
      path_to_destination_type = '',
    }: {
      path: ContentPath
      new_meta?: Fields
      path_to_destination_type?: ContentPath
    }) {
      const { remix_folder_path } = await ask(
        http.post<{ remix_folder_path: ContentPath }>(
          `${address(path)}/_remix`,
          { new_meta, path_to_destination_type },
          { patience: {} },
        ),
      )
      store.outdate(remix_folder_path)
      hub.emit('hooks.remixFolder', { path })
      return remix_folder_path
    },

    /**
     * Saves some fields of a folder or file. Screens show them at once, before the notice comes. With the fields as
     * they were `known`, it fails with `changed_meanwhile` when somebody else was faster.
     */
    async updateMeta({
      path,
      new_meta,
      known,
      is_apart,
      patience,
    }: {
      path: ContentPath
      new_meta: Fields
      known?: Fields
      /** Of an editor's text: whether those who write the same don't have it from here. */
      is_apart?: boolean
      patience?: Patience
    }): Promise<MetaUpdate> {
      const headers = { ...(known && { 'If-Match': markFields(known) }), ...apart(is_apart) }
      const answer = await ask(http.patch<MetaUpdate>(address(path), new_meta, { headers, patience }))
      const { changed_data, path_to_folder, path_to_meta } = answer
      if (Object.keys(changed_data ?? {}).length) {
        if (path_to_meta) store.fileUpdated({ path_to_meta, changed_data, is_answer: true })
        else store.folderUpdated({ path_to_folder: path_to_folder ?? path, changed_data, is_answer: true })
      }
      // or the next request would be refused, and nobody saw what was typed
      if (path === ROOT && 'general_password' in new_meta)
        login.keepGeneralPassword(new_meta.general_password)
      hub.emit('hooks.updateMeta', { path })
      return answer
    },

    /** Changes single entries of a file's list, whatever others change in it at the same moment. */
    async changeList({ path, ...changed_list }: ListChange & { path: ContentPath }) {
      const sent = http.patch<MetaUpdate>(address(path), { changed_list }, { patience: {} })
      const { path_to_meta = path, changed_data } = await ask(sent)
      store.fileUpdated({ path_to_meta, changed_data, changed_list, is_answer: true })
      hub.emit('hooks.updateMeta', { path })
    },

    /**
     * The same while the page goes away, of which nobody hears how it went. Answers whether the browser sees to it
     * when the page is gone, as it does for short texts.
     */
    updateMetaOnLeave({
      path,
      new_meta,
      known,
      is_apart,
    }: {
      path: ContentPath
      new_meta: Fields
      known: Fields
      is_apart: boolean
    }) {
      const body = new Blob([JSON.stringify(new_meta)], { type: 'application/json' })
      const keepalive = body.size < longest_last_words
      const condition = { 'If-Match': markFields(known), ...apart(is_apart) }
      const headers = { ...http.headersFor(address(path)), ...condition, [mark_header]: newMark() }
      fetch(`${http.base_url}/${address(path)}`, { method: 'PATCH', keepalive, headers, body }).catch(
        () => {},
      )
      return keepalive
    },

    /** Makes a media's image the cover, or the given image; an empty text takes the cover away. */
    async updateCover({
      path,
      new_cover_data,
      onProgress,
    }: {
      path: ContentPath
      new_cover_data: ContentPath | Blob
      onProgress?: OnProgress
    }) {
      const body =
        typeof new_cover_data === 'string'
          ? { path_to_meta: new_cover_data }
          : formOf({ file: new_cover_data, filename: (new_cover_data as File).name || 'cover' })
      const { changed_data, path_to_folder = path } = await ask(
        http.patch<MetaUpdate>(`${address(path)}?cover`, body, { onUploadProgress: onProgress }),
      )
      if (changed_data) store.folderUpdated({ path_to_folder, changed_data, is_answer: true })
      hub.emit('hooks.updateCover', { path })
    },

    /** Moves a folder or file to its bin, or removes what is in a bin for good. */
    async deleteItem({ path }: { path: ContentPath }) {
      const answer = await ask(http.delete<{ status: string }>(address(path)))
      store.outdate(path)
      hub.emit('hooks.deleteItem', { path })
      return answer
    },

    async downloadFolder({ path }: { path: ContentPath }) {
      const answer = await answered(http.get<Blob>(`${address(path)}.zip`, { responseType: 'blob' }))
      hub.emit('hooks.downloadFolder', { path })
      save(answer, 'download.zip')
    },
  }
}
