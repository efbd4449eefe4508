/*
 * Runs as a child process that waits for its parent's settings, then starts five endless loops on
 * one project folder. They overlap at each `await`, so saves, uploads, copies and removals of the
 * same folder meet in changing order.
 */
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { copyFile, getFiles, importFile, removeFile, restoreFileFromBin, updateFile } from '../file.ts'
import {
  copyFolder,
  createFolder,
  lookAtFolders,
  removeFolder,
  restoreFromBin,
  updateFolder,
} from '../folder.ts'
import { sent, upload } from './content.ts'

/** For tests: a class at work, until the process is killed. It tells its parent each number that was saved. */
const path_to_type = 'spaces/s/projects'
const path_to_folder = `${path_to_type}/p`
const path_to_meta = `${path_to_folder}/text.md.meta.txt`
dev.log = dev.error = () => {}
// Filling the existing object, not replacing it, lets every module that imported `runtime` see the
// settings before the loops start.
process.once('message', (settings: typeof runtime) => {
  Object.assign(runtime, settings)
  for (const work of [saveNumbers, saveTexts, moveFiles, moveFiles, moveFolders]) void work()
})

async function saveNumbers() {
  for (let n = 1; ; n++) {
    await updateFolder({ path_to_folder, data: { description: `${n}` } })
    // Sent only after the save has resolved, so the parent can expect at least this number on the
    // disk after a kill.
    process.send!({ description: n })
  }
}

async function saveTexts() {
  for (let n = 1; ; n++) {
    // Text and caption carry the same number: 5000 lines of `12` belong to the caption `12`, so a
    // torn or mixed save shows.
    await updateFile({ path_to_meta, data: { $content: `${n}\n`.repeat(5000), caption: `${n}` } })
    process.send!({ text: n })
  }
}

async function moveFiles() {
  for (let n = 1; ; n++) {
    const { meta_filename } = await importFile({
      path_to_folder,
      req: upload('image.jpg', 'photo'.repeat(n)),
    })
    const path = `${path_to_folder}/${meta_filename}`
    process.send!({ added: path })
    await importFile({ path_to_folder, req: sent({ caption: 'note' }) })
    if (n % 3 === 0) continue
    const copy = await copyFile({ path_to_meta: path, path_to_destination_folder: path_to_folder })
    await removeFile({ path_to_meta: `${path_to_folder}/${copy}` })
    // A failed restore doesn't end the loop, whereas any other rejection here is left unhandled,
    // which ends the process by Node's default.
    await restoreFileFromBin({ path_to_folder, meta_filename: copy }).catch(() => {})
    if (n % 10 === 0) await getFiles({ path_to_folder })
  }
}

async function moveFolders() {
  for (;;) {
    await createFolder({ path_to_type, data: { requested_slug: 'new' } })
    const copy = await copyFolder({
      path_to_source_folder: path_to_folder,
      path_to_destination_type: path_to_type,
    })
    await removeFolder({ path_to_folder: copy })
    // Only the first match is replaced: `spaces/s/projects/x` becomes `spaces/s/projects/_bin/x`.
    const path_to_folder_in_bin = copy.replace('projects/', 'projects/_bin/')
    const restored = await restoreFromBin({ path_to_folder_in_bin })
    await removeFolder({ path_to_folder: restored })
    await lookAtFolders(path_to_type)
  }
}
