/*
 * Holds a short list of projects between the hub and the account. Hooks change the list through
 * `note` and `forget`, one watcher writes a changed list to the account, and the other takes over
 * what the account holds. Comparing the two before a write keeps the watchers from answering each
 * other without end.
 */
import { defineComponent, ref, watch } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { onHub } from '@/core/hub.ts'
import { connected_as } from '@/core/rights.ts'
import { createPath, decomposePath } from '@/core/values/paths.ts'

const MOST = 3

const edits = [
  'hooks.createFolder',
  'hooks.uploadFile',
  'hooks.copyFile',
  'hooks.importFolder',
  'hooks.remixFolder',
  'hooks.exportFolder',
  'hooks.optimizeFile',
  'hooks.generatePreviewForPublication',
  'hooks.updateMeta',
  'hooks.updateCover',
] as const

/** Shows nothing: keeps the projects that the person edited last in their account, the latest at the end. */
export const TrackAuthorChanges = defineComponent(() => {
  const projects = ref<ContentPath[]>([])
  const stored = () => (connected_as.value?.projects_recently_edited ?? []) as ContentPath[]

  function projectOf(path: ContentPath) {
    const { space_slug, project_slug } = decomposePath(path)
    return project_slug && createPath({ space_slug, project_slug })
  }
  function note(path: ContentPath) {
    const project = projectOf(path)
    if (!project || projects.value.at(-1) === project) return
    // With a, b and c in the list, noting a gives b, c, a, and noting d gives b, c, d.
    projects.value = [...projects.value.filter((other) => other !== project), project].slice(-MOST)
  }
  for (const edit of edits) onHub(edit, ({ path }) => note(path))
  const forget = (path: ContentPath) => (projects.value = projects.value.filter((other) => other !== path))
  // Deleting a project takes it off the list, while deleting something inside it counts as an edit
  // of it.
  onHub('hooks.deleteItem', ({ path }) => (projectOf(path) === path ? forget(path) : note(path)))
  onHub('hooks.copyFolder', ({ path, moved_to }) => {
    if (moved_to) forget(path)
    note(moved_to ?? path)
  })

  watch(projects, (projects_recently_edited) => {
    if (!connected_as.value) return
    // A list that has just come from the account needs no write.
    if (JSON.stringify(stored()) === JSON.stringify(projects_recently_edited)) return
    const { $path: path } = connected_as.value
    // A failed write passes silently. Each write carries the whole list, so a later one makes up
    // for it.
    api.updateMeta({ path, new_meta: { projects_recently_edited } }).catch(() => {})
  })
  watch(stored, (list) => (projects.value = [...list]), { immediate: true })

  return () => null
})
