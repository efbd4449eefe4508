import { computed, nextTick, onBeforeUnmount, onMounted, ref, watch, type Ref } from 'vue'
import { lastSegment } from '#common/paths.ts'
import type { FileRecord } from '#common/records.ts'
import { isKeyFor } from '@/kit/panes/whose-key.ts'

export const nameOf = ({ $path }: FileRecord) => lastSegment($path)

const steps: Record<string, 1 | -1> = { w: -1, z: -1, ArrowLeft: -1, s: 1, ArrowRight: 1 }

/** The one media that is looked at closely, and the way from it to its neighbours. */
export function useFocus({
  medias,
  shown,
  focused_name,
  change,
  library,
  rows,
}: {
  medias: Ref<FileRecord[]>
  /** The medias among which the neighbours are. */
  shown: Ref<FileRecord[]>
  focused_name: () => string | false | undefined
  change: (meta_filename: string | undefined) => void
  /** The element that holds it all. */
  library: Ref<HTMLElement | null>
  rows: Ref<{ show: (key: string) => void; focus: (key: string) => void } | null>
}) {
  const last_focused = ref<string>()
  const focused = computed(() => medias.value.find((media) => nameOf(media) === focused_name()))
  const place = computed(() => (focused.value ? shown.value.indexOf(focused.value) : -1))
  const position_in_list = computed(() => {
    if (shown.value.length === 1) return 'alone'
    if (place.value === 0) return 'first'
    return place.value === shown.value.length - 1 ? 'last' : 'none'
  })

  const close = () => change(undefined)

  function open(media: FileRecord) {
    const name = nameOf(media)
    // To open the open one would close it.
    if (name === focused_name()) return
    last_focused.value = name
    change(name)
  }

  function go(by: 1 | -1) {
    const next = place.value === -1 ? undefined : shown.value[place.value + by]
    if (next) open(next)
  }

  // The pictures behind follow, so that whoever closes the media finds it at once.
  watch(
    focused,
    async (now, before) => {
      await nextTick()
      const media = now ?? before
      if (!media) return
      rows.value?.show(media.$path)
      if (!now) rows.value?.focus(media.$path)
    },
    { immediate: true },
  )

  /** The key that ends a fullscreen view closes nothing else. */
  let left_fullscreen_at = -Infinity
  const noteFullscreen = () => (left_fullscreen_at = performance.now())
  const endsFullscreen = () => document.fullscreenElement || performance.now() - left_fullscreen_at < 500

  function listen(event: KeyboardEvent) {
    const { key } = event
    if (!focused.value || !isKeyFor(library.value, event)) return
    if (key === 'Escape') {
      event.stopPropagation()
      if (!endsFullscreen()) close()
    } else if (steps[key]) go(steps[key])
  }
  onMounted(() => {
    // Before the window hears of it: a dialog around the library stays open.
    document.addEventListener('keyup', listen)
    document.addEventListener('fullscreenchange', noteFullscreen)
  })
  onBeforeUnmount(() => {
    document.removeEventListener('keyup', listen)
    document.removeEventListener('fullscreenchange', noteFullscreen)
  })

  return { focused, last_focused, position_in_list, open, close, go }
}
