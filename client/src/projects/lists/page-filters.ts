import { computed } from 'vue'
import { useRoute, useRouter } from 'vue-router'

export interface PageFilter {
  /** A field of the folders, or `authors`. */
  filter_type: string
  value: string
}

/** The filters of a list of projects. They live in the page's address: a link shows the same list, and Back undoes. */
export function usePageFilters() {
  const route = useRoute()
  const router = useRouter()
  const filters = computed(() => read(route.query.pfilters))

  function write(next: PageFilter[]) {
    const { pfilters: _before, ...query } = route.query
    const coded = next.map(({ filter_type, value }) => ({ filter_type, value: encodeURI(value) }))
    return router.push({
      path: route.path,
      query: coded.length ? { ...query, pfilters: JSON.stringify(coded) } : query,
      hash: route.hash,
    })
  }

  return {
    filters,
    resetFilters: () => write([]),
    toggleFilter({ filter_type, value }: PageFilter) {
      const others = filters.value.filter((on) => on.filter_type !== filter_type || on.value !== value)
      const was_on = others.length < filters.value.length
      return write(value && !was_on ? [...others, { filter_type, value }] : others)
    },
  }
}

/** Addresses are typed and cut by people: what can't be read is no filter. */
function read(text: unknown): PageFilter[] {
  try {
    const list: unknown = JSON.parse(String(text))
    return Array.isArray(list) ? list.flatMap(readOne) : []
  } catch {
    return []
  }
}

function readOne(entry: Partial<PageFilter> | null): PageFilter[] {
  const { filter_type, value } = entry ?? {}
  if (typeof filter_type !== 'string' || typeof value !== 'string') return []
  return [{ filter_type, value: decodeURI(value) }]
}
