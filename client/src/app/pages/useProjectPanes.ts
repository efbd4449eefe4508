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
      if (route.path === path && route.query.projectpanes !== text)
        router.push({ path, query: { projectpanes: text } })
    },
    { deep: true },
  )

  watch(display_as_public, (is_public) => {
    const shows_publications_alone =
      projectpanes.value.length === 1 && projectpanes.value[0]!.type === 'publish'
    if (is_public && !shows_publications_alone) projectpanes.value = [{ type: 'publish', size: 100 }]
  })

  return { projectpanes }
}

function read(text: string): Pane[] | undefined {
  try {
    const panes = JSON.parse(text)
    return Array.isArray(panes) ? panes : undefined
  } catch {
    return undefined
  }
}
