import { computed, onScopeDispose, reactive, ref, watch, watchEffect } from 'vue'
import type { ContentPath, FolderRecord } from '#common/records.ts'
import { isWithin } from '#common/paths.ts'
import { api } from '../api.ts'
import { onHub } from '../hub.ts'
import { canLoggedinSeeFolder } from '../rights.ts'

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

/**
 * The same for a screen that stays open: every list is followed, so what comes, changes or goes anywhere shows at once.
 * Gives nothing until all lists have been read.
 */
export function useAllFolders(path: ContentPath, ...types: string[]) {
  const visibleIn = (list: ContentPath) => {
    const held = api.store[list]
    return Array.isArray(held) ? held.filter((folder) => canLoggedinSeeFolder({ folder })) : []
  }
  /** From the outermost lists to those of the last type. */
  const levels = computed(() =>
    types.reduce(
      (levels, type) => [
        ...levels,
        levels.at(-1)!.flatMap((list) => visibleIn(list).map(({ $path }) => `${$path}/${type}`)),
      ],
      [[path]],
    ),
  )

  const is_read = reactive(new Map<ContentPath, boolean>())
  async function follow(list: ContentPath) {
    is_read.set(list, false)
    api.join({ room: list })
    await read(list)
    if (is_read.has(list)) is_read.set(list, true)
  }
  /** What can't be listed has nothing to show. */
  const read = (list: ContentPath) => api.getFolders({ path: list }).catch(() => {})
  function leave(list: ContentPath) {
    is_read.delete(list)
    api.leave({ room: list })
  }

  watch(
    levels,
    (levels) => {
      const wanted = new Set(levels.flat())
      for (const list of is_read.keys()) if (!wanted.has(list)) leave(list)
      for (const list of wanted) if (!is_read.has(list)) follow(list)
    },
    { immediate: true },
  )
  onScopeDispose(() => [...is_read.keys()].forEach(leave))
  // Lists that couldn't be read come with the line, or once somebody is let in.
  const readMissing = (lists: ContentPath[]) => lists.filter((list) => !(list in api.store)).forEach(read)
  onHub('socketio.connect', () => readMissing([...is_read.keys()]))
  onHub('folder.changed', ({ path }) =>
    readMissing([...is_read.keys()].filter((list) => isWithin(list, path))),
  )

  const has_been_read = ref(false)
  watchEffect(() => {
    if (levels.value.flat().every((list) => is_read.get(list))) has_been_read.value = true
  })
  return computed(() => (has_been_read.value ? levels.value.at(-1)!.flatMap(visibleIn) : undefined))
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
