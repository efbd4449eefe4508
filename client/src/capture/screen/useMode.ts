import { useTimeoutFn } from '@vueuse/core'
import { onMounted, ref, watch } from 'vue'
import { all_modes, type CaptureMode } from '../modes.ts'

const LOCK = 300

/** The way to capture. Its host keeps it, and there is always one. */
export function useMode({
  selected_mode,
  available_modes,
  changeMode,
}: {
  selected_mode: () => string | undefined
  available_modes: () => CaptureMode[]
  changeMode: (mode: CaptureMode) => void
}) {
  const toMode = (name?: string) => all_modes.find((mode) => mode === name)
  const mode = ref(toMode(selected_mode()) ?? available_modes()[0] ?? 'photo')
  /** For a moment, no other can be chosen. */
  const { isPending: mode_just_changed, start: lock } = useTimeoutFn(() => {}, LOCK, { immediate: false })
  let is_first = !toMode(selected_mode())

  watch(selected_mode, (name) => {
    const next = toMode(name)
    // Choosing the same once more has cleared it.
    if (!next) return changeMode(mode.value)
    const is_known = is_first && next === mode.value
    is_first = false
    if (is_known) return
    mode.value = next
    lock()
  })
  onMounted(() => {
    if (!toMode(selected_mode())) changeMode(mode.value)
  })

  return { mode, mode_just_changed }
}
