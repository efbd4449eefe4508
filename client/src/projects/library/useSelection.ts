import { computed, ref } from 'vue'
import type { ContentPath, FileRecord } from '#common/records.ts'

/**
 * The medias that somebody ticked, to do something with all of them at once. They come in the order in which they were
 * ticked, and those of a group, which shows the newest first, from the oldest on: so photos become a film that runs
 * forwards.
 */
export function useSelection({ medias, starts_on }: { medias: () => FileRecord[]; starts_on: boolean }) {
  const batch_mode = ref(starts_on)
  const paths = ref(new Set<ContentPath>())
  /** What somebody else removed meanwhile is no longer selected. */
  const selected = computed(() => {
    if (!paths.value.size) return []
    const found = new Map(medias().map((media) => [media.$path, media]))
    return [...paths.value].flatMap((path) => found.get(path) ?? [])
  })

  const isSelected = ({ $path }: FileRecord) => paths.value.has($path)
  const areSelected = (files: FileRecord[]) => files.length > 0 && files.every(isSelected)

  function set(files: FileRecord[], are_selected: boolean) {
    for (const { $path } of files.toReversed()) {
      if (are_selected) paths.value.add($path)
      else paths.value.delete($path)
    }
    if (are_selected) batch_mode.value = true
  }

  function selectOnly(files: FileRecord[]) {
    paths.value = new Set(files.map(({ $path }) => $path).reverse())
  }

  function end() {
    paths.value.clear()
    batch_mode.value = false
  }

  return { batch_mode, selected, isSelected, areSelected, set, selectOnly, end }
}
