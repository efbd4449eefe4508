import { existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { CodedError, codeOf, full_disk } from '#common/errors.ts'
import { dev } from '../../log/dev-log.ts'
import { stamp } from '../../log/journal.ts'
import { runtime } from '../../runtime.ts'
import { adviceOnRefusal, getDocumentsFolder } from '../../user-folders.ts'
import { FOLDER_META, parseMeta } from '../meta-file.ts'
import { writeWhole } from './aside.ts'
import { findWork } from './incomplete.ts'
import { patiently, rename } from './patience.ts'
import { testWriteFileInFolder } from './write-probe.ts'

/** Finds the content folder in use, and fills it when it is new or of another version. */
export async function copyAndRenameUserFolder(
  default_content: string,
): Promise<{ folder: string; is_new: boolean }> {
  const folder = await writableFolder(runtime.settings.contentPath)
  if (await contentFolderIsValid(folder)) {
    dev.log(`-> content folder is valid: ${folder}`)
    return { folder, is_new: false }
  }
  const is_new = !(await readdir(folder)).some((name) => !name.startsWith('.'))
  await demandWhole(folder, default_content)
  dev.log(
    `-> content folder does not already exists at ${folder}. Duplicating content folder to create a new one.`,
  )
  await fill(folder, default_content)
  return { folder, is_new }
}

/** Refuses a place whose `meta.txt` is missing or empty, as long as it holds work: it would be covered by a new one. */
async function demandWhole(folder: string, default_content: string) {
  if ((await readOfRoot(folder, FOLDER_META)).trim()) return
  const work = await findWork(folder, default_content)
  if (!work) return
  throw incomplete(folder, `There is work in it (${work}), but its "${FOLDER_META}" is missing or empty.`)
}

const incomplete = (folder: string, reason: string, name = FOLDER_META) =>
  new CodedError(
    'content_incomplete',
    `The content folder isn't all there: ${folder}\n${reason} Nothing was changed.\nIf iCloud, OneDrive or another program keeps this folder, let it bring all files to this device and start tresk again. Otherwise take "${name}" from a backup.`,
  )

async function writableFolder(contentPath: string): Promise<string> {
  const documents = getDocumentsFolder()
  const isPath = contentPath.includes('/') || contentPath.includes(path.sep)
  // left empty, it must not mean the documents folder itself, which would show everything in it to everybody
  const folder = isPath ? path.resolve(contentPath) : path.join(documents, contentPath || 'tresk')
  try {
    await testWriteFileInFolder(folder)
    return folder
  } catch (error) {
    dev.error('-> failed to write to content path', error)
    // elsewhere, an empty place would look as if all work were gone
    if (existsSync(path.join(folder, FOLDER_META))) throw unwritable(folder, error)
    await runtime.shell?.showBox({
      title: `Failed to write to content path: ${folder}`,
      text: `Error: ${error}\n\nPlease check if the path is correct and if you have the necessary permissions to write to it. tresk will start with the default Documents/tresk folder`,
      button: 'OK',
    })
  }
  const fallback = path.join(documents, 'tresk')
  dev.log('fallback to default path for content', fallback)
  try {
    await testWriteFileInFolder(fallback)
    return fallback
  } catch (cause) {
    dev.error('-> failed to write to fallback path', cause)
    const reason = (cause as Error).message + adviceOnRefusal(cause)
    throw new CodedError('content_unwritable', `Cannot write to any content directory: ${reason}`)
  }
}

function unwritable(folder: string, error: unknown) {
  const advice = full_disk.includes(codeOf(error))
    ? 'The disk is full. Make room on it'
    : `It is write-protected (${codeOf(error)}). Allow this account to change it`
  return new CodedError(
    'content_unwritable',
    `Nothing can be saved in the content folder: ${folder}\n${advice}, then start tresk again.${adviceOnRefusal(error)}`,
  )
}

export async function contentFolderIsValid(folder: string): Promise<boolean> {
  const text = await readOfRoot(folder, FOLDER_META)
  try {
    return parseMeta(text).tresk_version === '10'
  } catch (error) {
    const { message } = error as Error
    throw new CodedError('content_incomplete', `${path.join(folder, FOLDER_META)} can't be read.\n${message}`)
  }
}

/** Nothing when there is none. What is only out of reach stops the start, or a new one would take its place. */
export async function readOfRoot(folder: string, name: string): Promise<string> {
  try {
    return await patiently(() => readFile(path.join(folder, name), 'utf8'))
  } catch (error) {
    const code = codeOf(error)
    const is_elsewhere = existsSync(path.join(folder, `.${name}.icloud`))
    if (['ENOENT', 'ENOTDIR'].includes(code) && !is_elsewhere) return ''
    throw incomplete(folder, `Its "${name}" can't be read (${code}).`, name)
  }
}

/**
 * Copies the default content into the folder. Files of the same name are set aside, not lost. The root's meta file,
 * which makes the folder valid, comes last, so that an interrupted start begins again.
 */
async function fill(folder: string, default_content: string) {
  const aside = path.join(folder, `_replaced_${stamp(new Date())}`)
  const entries = await readdir(default_content, { recursive: true, withFileTypes: true })
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(default_content, path.join(entry.parentPath, entry.name)))
    .filter((file) => file !== FOLDER_META)

  for (const file of [...files, FOLDER_META]) {
    const source = path.join(default_content, file)
    const destination = path.join(folder, file)
    if (existsSync(destination)) {
      const kept = path.join(aside, file)
      await mkdir(path.dirname(kept), { recursive: true })
      await rename(destination, kept)
      dev.log(`-> ${file} was replaced, the former one lies in ${aside}`)
    }
    await mkdir(path.dirname(destination), { recursive: true })
    if (file === FOLDER_META) await writeWhole(destination, await readFile(source))
    else await copyFile(source, destination)
  }
}
