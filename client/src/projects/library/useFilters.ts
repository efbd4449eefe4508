/*
 * Holds the chosen filters in one reactive object and derives everything else from it and from
 * `medias`. `isWanted` judges a single media, so the caller does the filtering; `offered` lists
 * the choices with their counts. These are taken from all medias, so they stay the same while
 * filters change. `choose` and `reset` write into the same object, which keeps whatever reads
 * `filters` up to date.
 */
import { computed, reactive } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { t, tValue } from '@/core/i18n/index.ts'
import { getAuthor } from '@/core/rights.ts'

interface Choice {
  key: string
  text: string
  disabled?: boolean
}

/**
 * Spread into a new object below, so that it stays unchanged as the measure for `is_filtered` and
 * `reset`.
 */
const no_filter = { keyword: 'all', origin: 'all', type: 'all', author: 'all', fav: false }
/**
 * The order shows: each origin is numbered by its place here, from 1 to 4.
 */
const origins = ['capture', 'collect', 'make', 'publish']
const types = ['image', 'video', 'audio', 'text', 'pdf', 'stl', 'obj', 'other']

/** What narrows down the medias of a library, and the choices that it offers. */
export function useFilters({
  medias,
  allowed_types,
}: {
  /** Every media, filtered or not. */
  medias: () => FileRecord[]
  /** When medias are picked for a place that takes only these. */
  allowed_types: () => string | string[] | undefined
}) {
  const filters = reactive({ ...no_filter })

  // A list is a limit whatever it holds; with an empty one no media is wanted.
  const is_limited = computed(() => ![undefined, 'all'].includes(allowed_types() as string | undefined))
  // The comparison needs the keys in the same order. Assigning to keys that exist keeps it, so a
  // filter set back to `all` counts as none.
  const is_filtered = computed(() => JSON.stringify(filters) !== JSON.stringify(no_filter))
  const choose = (change: Partial<typeof filters>) => Object.assign(filters, change)
  const reset = () => Object.assign(filters, no_filter)

  function isWanted(media: FileRecord) {
    const { keyword, origin, type, author, fav } = filters
    if (fav && !media.fav) return false
    // A limit takes the place of the chosen type, and a media without a type never meets it.
    if (is_limited.value) {
      if (!media.$type || ![allowed_types()].flat().includes(media.$type)) return false
    } else if (type !== 'all' && media.$type !== type) return false
    if (origin !== 'all' && media.$origin !== origin) return false
    if (author !== 'all' && !media.$authors?.includes(author)) return false
    return keyword === 'all' || Boolean(media.keywords?.includes(keyword))
  }

  function choices(
    all: string,
    keys: string[],
    {
      valuesOf,
      text,
    }: { valuesOf: (media: FileRecord) => unknown; text: (key: string, place: number) => string },
  ): Choice[] {
    const counts = new Map<unknown, number>()
    // Single values and lists are counted alike, and the `Set` counts a media once for a keyword
    // that it bears twice. Medias without a value gather under `undefined`, which is no key.
    for (const media of medias())
      for (const value of new Set([valuesOf(media)].flat())) counts.set(value, (counts.get(value) ?? 0) + 1)
    const found = keys.map((key, place) => {
      const count = counts.get(key) ?? 0
      return { key, text: `${text(key, place)} (${count})`, disabled: count === 0 }
    })
    // Stands first and is never disabled, even when there are no medias.
    return [{ key: 'all', text: all }, ...found]
  }

  // Skips what is no list and drops empty entries; the rest keeps the order in which it is first
  // met.
  const distinct = (lists: (string[] | undefined)[]) => [
    ...new Set(lists.flatMap((list) => (Array.isArray(list) ? list : [])).filter(Boolean)),
  ]
  const keywords = computed(() => distinct(medias().map(({ keywords }) => keywords)))

  // Authors that `getAuthor` does not find are filtered out first, which is why `text` can read
  // the name without asking again.
  const offered = computed(() => ({
    keyword: choices(t('all_keywords'), keywords.value, {
      valuesOf: ({ keywords }) => keywords,
      text: (keyword) => keyword,
    }),
    origin: choices(t('all_origins'), origins, {
      valuesOf: ({ $origin }) => $origin,
      text: (origin, place) => `${place + 1} • ${tValue(origin)}`,
    }),
    type: choices(t('all_medias_types'), types, {
      valuesOf: ({ $type }) => $type,
      text: (type) => tValue(type),
    }),
    author: choices(
      t('all_accounts'),
      distinct(medias().map(({ $authors }) => $authors)).filter((path) => getAuthor(path)),
      { valuesOf: ({ $authors }) => $authors, text: (path) => getAuthor(path)!.name },
    ),
  }))

  return { filters, is_filtered, is_limited, isWanted, choose, reset, offered, keywords }
}

export type Filters = ReturnType<typeof useFilters>
