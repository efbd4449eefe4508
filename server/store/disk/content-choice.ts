/*
 * Decides whether a chosen folder may become the content folder, and answers with its real path or
 * throws the code of the first rule it breaks. The form of the path comes first, then its place,
 * then what lies in it; the trial of writing comes last, so that nothing is tried in a folder
 * refused for another reason.
 */
import { realpathSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { CodedError } from '#common/errors.ts'
import { runtime } from '../../runtime.ts'
import { contentFolderIsValid } from './content-folder.ts'
import { standsFor } from './incomplete.ts'
import { testWriteFileInFolder } from './write-probe.ts'

/**
 * Refuses what must not become the content folder. Everything in it is served to the network, and a folder without
 * content gets the default one: "Documents" would publish a teacher's letters.
 */
export async function demandContentFolder(chosen: unknown): Promise<string> {
  if (typeof chosen !== 'string' || !path.isAbsolute(chosen)) throw new CodedError('invalid_path')
  const found = await stat(chosen).catch(() => undefined)
  if (!found?.isDirectory()) throw new CodedError('storage_folder_is_missing')
  // Links are resolved on both sides, or one that leads into the content would look like a
  // separate place.
  const folder = realpathSync(chosen)

  const content = realpathSync(runtime.pathToUserContent)
  // Must come before the next check, as a folder also counts as holding itself.
  if (folder === content) return folder
  const others = [realpathSync(runtime.appRoot), content]
  // Both directions matter: a folder around the program or the content is as unfit as one inside.
  if (others.some((other) => holds(other, folder) || holds(folder, other)))
    throw new CodedError('storage_folder_is_in_use')

  const files = (await readdir(folder)).filter((name) => !standsFor(name).startsWith('.'))
  // Other files are accepted only beside a valid `meta.txt`; one that can't be read counts as
  // invalid here.
  if (files.length && !(await contentFolderIsValid(folder).catch(() => false)))
    throw new CodedError('storage_folder_is_not_empty')
  await testWriteFileInFolder(folder).catch(() => {
    throw new CodedError('storage_folder_is_not_writable')
  })
  return folder
}

function holds(folder: string, other: string) {
  // From `/a` to `/a/b` the way is `b`, so it is held; from `/a/b` to `/a` it is `..`. Between two
  // drives of Windows it is absolute.
  const way = path.relative(folder, other)
  return way === '' || (!way.startsWith('..') && !path.isAbsolute(way))
}
