import type { ContentPath, FolderRecord } from '#common/records.ts'
import { api } from './api.ts'
import { canLoggedinSeeFolder } from './rights.ts'

/** A copy of a folder with the folders below it; it doesn't follow changes. */
export interface FolderBranch extends FolderRecord {
  _children: FolderBranch[]
  /** How many types were left to list, this one included. */
  level: number
}

/** What can't be listed has nothing to show. */
async function visibleFolders(path: ContentPath) {
  const folders = await api.getFolders({ path }).catch(() => [])
  return folders.filter((folder) => canLoggedinSeeFolder({ folder }))
}

/**
 * The folders of the last type that the person may see, across all parents: `('spaces', 'projects')` gives every
 * project.
 */
export async function loadAllFolders(path?: ContentPath, ...types: string[]): Promise<FolderRecord[]> {
  if (!path) return []
  const folders = await visibleFolders(path)
  const [next, ...rest] = types
  if (!next) return folders
  const found: FolderRecord[] = []
  for (const { $path } of folders) found.push(...(await loadAllFolders(`${$path}/${next}`, ...rest)))
  return found
}

/** The same walk, each folder with those below it. */
export async function loadAllFoldersInHierarchy(
  path?: ContentPath,
  ...types: string[]
): Promise<FolderBranch[]> {
  if (!path) return []
  const [next, ...rest] = types
  const branches: FolderBranch[] = []
  for (const folder of await visibleFolders(path)) {
    const _children = next ? await loadAllFoldersInHierarchy(`${folder.$path}/${next}`, ...rest) : []
    branches.push({ ...folder, _children, level: types.length + 1 })
  }
  return branches
}
