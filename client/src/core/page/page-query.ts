import { useRoute, useRouter } from 'vue-router'

/** Changes one key of the page's address; `false` takes it out. */
export function usePageQuery() {
  const route = useRoute()
  const router = useRouter()

  function updatePageQuery({ prop, val }: { prop: string; val?: string | number | null | false }) {
    if (val === undefined) return
    const { [prop]: _before, ...query } = route.query
    const next = val === false ? query : { ...query, [prop]: typeof val === 'number' ? String(val) : val }
    return router.push({ path: route.path, query: next })
  }

  return { updatePageQuery }
}
