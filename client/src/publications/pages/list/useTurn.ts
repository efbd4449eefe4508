import { onBeforeUnmount, ref } from 'vue'

const waiting = new Set<() => void>()

function callNext() {
  const [next] = waiting
  if (!next) return
  waiting.delete(next)
  next()
  requestAnimationFrame(callNext)
}

/** True after a moment: one component a frame, so that a row of them doesn't hold up whoever scrolls. */
export function useTurn() {
  const is_its_turn = ref(false)
  const call = () => (is_its_turn.value = true)
  if (!waiting.size) requestAnimationFrame(callNext)
  waiting.add(call)
  onBeforeUnmount(() => waiting.delete(call))
  return is_its_turn
}
