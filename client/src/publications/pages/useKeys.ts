import { getCurrentInstance, onBeforeUnmount, onMounted } from 'vue'
import { root } from '@/core/root.ts'
import { isKeyFor } from '@/kit/panes/whose-key.ts'

/** The keys of a screen as a whole: they act while nothing else wants them. */
export function useKeys(actions: Record<string, () => void>) {
  const screen = getCurrentInstance()!
  function press(event: KeyboardEvent) {
    const act = Object.hasOwn(actions, event.key) && actions[event.key]
    if (!act || root.modal_is_opened || !isKeyFor(screen.vnode.el as Element, event)) return
    event.preventDefault()
    act()
  }
  onMounted(() => document.addEventListener('keydown', press))
  onBeforeUnmount(() => document.removeEventListener('keydown', press))
}
