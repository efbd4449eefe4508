import { folderAbove, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { inBackground } from '../../log/background.ts'
import { notices } from '../../notices.ts'
import { getFilesCount, getFileWhereItIs } from '../../store/file.ts'
import { getFolder, getFoldersCount, updateFolder, type Followed } from '../../store/folder.ts'

/** Those who show a folder hear of it, and those who show the list it is in. */
const roomsOf = (path_to_folder: ContentPath) => new Set([path_to_folder, parentPath(path_to_folder)])

export async function tellFolderCreated(path_to_folder: ContentPath) {
  const path_to_type = parentPath(path_to_folder)
  const meta = await getFolder({ path_to_folder })
  notices.emit('folderCreated', path_to_type, { path_to_folder, path_to_type, meta })
}

export function tellFolderUpdated(path_to_folder: ContentPath, changed_data: Fields) {
  for (const room of roomsOf(path_to_folder))
    notices.emit('folderUpdated', room, { path_to_folder, changed_data })
}

export function tellFolderRemoved(path_to_folder: ContentPath) {
  for (const room of roomsOf(path_to_folder)) notices.emit('folderRemoved', room, { path_to_folder })
}

export function tellFileCreated(path_to_folder: ContentPath, meta: FileRecord) {
  notices.emit('fileCreated', path_to_folder, { path_to_folder, meta })
}

/** Tells of a new file where it is by now: its folder may have moved since `folders` are followed. */
export async function tellFileArrived(path_to_meta: ContentPath, folders: Followed) {
  const file = await getFileWhereItIs(folders, path_to_meta)
  tellFileCreated(parentPath(file.$path), file)
}

export function tellFileUpdated(path_to_meta: ContentPath, changed_data: Fields) {
  const path_to_folder = parentPath(path_to_meta)
  notices.emit('fileUpdated', path_to_folder, { path_to_folder, path_to_meta, changed_data })
}

export function tellFileRemoved(path_to_meta: ContentPath) {
  const path_to_folder = parentPath(path_to_meta)
  notices.emit('fileRemoved', path_to_folder, { path_to_folder, path_to_meta })
}

export function tellFilesRemoved(path_to_folder: ContentPath, paths_to_meta: ContentPath[]) {
  notices.emit('filesRemoved', path_to_folder, { path_to_folder, paths_to_meta })
}

/** Keeps the counts of folders true by listening to the notices; to be called after the sockets listen to them. */
export function keepCounts() {
  notices.on('fileCreated', (_room, { path_to_folder }) =>
    countFiles(path_to_folder, { $date_last_file: new Date() }),
  )
  notices.on('fileRemoved', (_room, { path_to_folder }) => countFiles(path_to_folder))
  notices.on('filesRemoved', (_room, { path_to_folder }) => countFiles(path_to_folder))
  notices.on('folderCreated', (_room, { path_to_folder }) => countFolders(path_to_folder))
  notices.on('folderRemoved', (room, { path_to_folder }) => {
    // the notice goes to two rooms
    if (room === path_to_folder) countFolders(path_to_folder)
  })
}

function countFiles(path_to_folder: ContentPath, others: Fields = {}) {
  saveCounts(path_to_folder, async () => ({
    $files_count: await getFilesCount({ path_to_folder }),
    ...others,
  }))
}

function countFolders(path_to_counted: ContentPath) {
  const path_to_folder = folderAbove(path_to_counted) ?? ROOT
  saveCounts(path_to_folder, async () => ({ $folders_count: await getFoldersCount({ path_to_folder }) }))
}

/** Counts in the folder's own turn, so that of several counts the last written is the last counted. */
function saveCounts(path_to_folder: ContentPath, count: () => Promise<Fields>) {
  const update = async () =>
    tellFolderUpdated(path_to_folder, await updateFolder({ path_to_folder, admin_meta: count }))
  inBackground(`Failed to count what is in ${path_to_folder}`, update())
}
