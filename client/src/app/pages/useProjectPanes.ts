import { onScopeDispose, ref, watch, type Ref } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import type { Pane } from '@/projects/panes/pane-list.ts'

/**
 * The open panes of a project. They live in the page's address, so that a link shows the same work areas and Back leads
 * to what somebody had open before.
 */
export function useProjectPanes({ display_as_public }: { display_as_public: Ref<boolean> }) {
  const route = useRoute()
  const router = useRouter()
  const { path } = route
  const projectpanes = ref<Pane[]>([])

  /** Only what a person does adds an address; what the screens choose by themselves replaces it. */
  let has_acted = false
  const note = () => (has_acted = true)
  for (const act of ['pointerdown', 'keydown']) window.addEventListener(act, note, true)

  /** A pane that closes meanwhile must not call anybody back. */
  let is_leaving = false
  const stopWatching = router.beforeEach((to) => void (is_leaving = to.path !== path))

  onScopeDispose(() => {
    for (const act of ['pointerdown', 'keydown']) window.removeEventListener(act, note, true)
    stopWatching()
  })

  watch(
    () => route.query.projectpanes,
    (text) => {
      has_acted = false
      if (route.path !== path || Array.isArray(text)) return
      if (text !== JSON.stringify(projectpanes.value)) projectpanes.value = read(text) ?? projectpanes.value
    },
    { immediate: true },
  )

  watch(
    projectpanes,
    (panes) => {
      const text = JSON.stringify(panes)
      const before = route.query.projectpanes
      if (is_leaving || route.path !== path || (before ?? '[]') === text) return
      const address = { path, query: { projectpanes: text } }
      if (has_acted) router.push(address)
      else router.replace(address)
      has_acted = false
    },
    // What the screens make of a change belongs to it.
    { deep: true, flush: 'post' },
  )

  watch(display_as_public, (is_public) => {
    const shows_publications_alone =
      projectpanes.value.length === 1 && projectpanes.value[0]!.type === 'publish'
    if (is_public && !shows_publications_alone) projectpanes.value = [{ type: 'publish', size: 100 }]
  })

  return { projectpanes }
}

/** An address without panes has none open. */
function read(text: string | null | undefined): Pane[] | undefined {
  try {
    const panes = JSON.parse(text ?? '[]')
    return Array.isArray(panes) ? panes : undefined
  } catch {
    return undefined
  }
}
