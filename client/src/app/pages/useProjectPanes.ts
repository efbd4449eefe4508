import { ref, watch, type Ref } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import type { Pane } from '@/projects/panes/pane-list.ts'

/** The open panes of a project. They live in the page's address, so that a link shows the same work areas. */
export function useProjectPanes({ display_as_public }: { display_as_public: Ref<boolean> }) {
  const route = useRoute()
  const router = useRouter()
  const { path } = route
  const projectpanes = ref<Pane[]>([])

  watch(
    () => route.query.projectpanes,
    (text) => {
      if (typeof text !== 'string' || route.path !== path) return
      if (text !== JSON.stringify(projectpanes.value)) projectpanes.value = read(text) ?? projectpanes.value
    },
    { immediate: true },
  )

  watch(
    projectpanes,
    (panes) => {
      const text = JSON.stringify(panes)
      const before = route.query.projectpanes
      if (route.path !== path || before === text) return
      const address = { path, query: { projectpanes: text } }
      if (before === withoutMode(panes)) router.replace(address)
      else router.push(address)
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

/** The camera is never without a mode. It chooses the first by itself, and Back must not lead before that. */
const withoutMode = (panes: Pane[]) => JSON.stringify(panes.map(({ mode: _mode, ...pane }) => pane))

function read(text: string): Pane[] | undefined {
  try {
    const panes = JSON.parse(text)
    return Array.isArray(panes) ? panes : undefined
  } catch {
    return undefined
  }
}
