import { useTimeoutFn } from '@vueuse/core'
import { ref, watch, type Ref } from 'vue'

/** An address as it stands once nobody has typed for a second: what is half typed leads nowhere yet. */
export function useSettled(typed: Ref<string>, { pause = 1000 } = {}) {
  const settled = ref(typed.value)
  const { isPending: is_waiting, start } = useTimeoutFn(() => (settled.value = typed.value), pause, {
    immediate: false,
  })
  watch(typed, () => start())
  return { settled, is_waiting }
}
