import { onBeforeUnmount, ref, watch } from 'vue'

/**
 * How many texts are written, films recorded, shapes drawn and dialogs filled in on this page. What would take them from
 * the screen can wait.
 */
export const in_hand = ref(0)

/** Counts something of a component for as long as it is in hand, and on the screen. */
export function countInHand(isInHand: () => boolean) {
  const stop = watch(
    () => Number(isInHand()),
    (now, before = 0) => (in_hand.value += now - before),
    { immediate: true, flush: 'sync' },
  )
  onBeforeUnmount(() => {
    stop()
    in_hand.value -= Number(isInHand())
  })
}
