import { computed, ref } from 'vue'
import type { ContentPath, FileRecord } from '#common/records.ts'

/** The medias that somebody ticked, to do something with all of them at once. */
export function useSelection({ medias, starts_on }: { medias: () => FileRecord[]; starts_on: boolean }) {
  const batch_mode = ref(starts_on)
  const paths = ref(new Set<ContentPath>())
  /** What somebody else removed meanwhile is no longer selected. */
  const selected = computed(() =>
    paths.value.size ? medias().filter(({ $path }) => paths.value.has($path)) : [],
  )

  const isSelected = ({ $path }: FileRecord) => paths.value.has($path)
  const areSelected = (files: FileRecord[]) => files.length > 0 && files.every(isSelected)

  function set(files: FileRecord[], are_selected: boolean) {
    for (const { $path } of files) {
      if (are_selected) paths.value.add($path)
      else paths.value.delete($path)
    }
    if (are_selected) batch_mode.value = true
  }

  function selectOnly(files: FileRecord[]) {
    paths.value = new Set(files.map(({ $path }) => $path))
  }

  function end() {
    paths.value.clear()
    batch_mode.value = false
  }

  return { batch_mode, selected, isSelected, areSelected, set, selectOnly, end }
}
