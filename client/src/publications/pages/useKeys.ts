import { onBeforeUnmount, onMounted } from 'vue'
import { root } from '@/core/root.ts'

const WRITTEN_IN = 'input, select, textarea, .ql-editor, [contenteditable]'

/** The keys of a screen as a whole: they act only while no dialog is open and nobody writes. */
export function useKeys(actions: Record<string, () => void>) {
  function press(event: KeyboardEvent) {
    const act = Object.hasOwn(actions, event.key) && actions[event.key]
    if (!act || event.ctrlKey || event.metaKey || event.altKey) return
    if (root.modal_is_opened || (event.target as Element).closest?.(WRITTEN_IN)) return
    event.preventDefault()
    act()
  }
  onMounted(() => document.addEventListener('keydown', press))
  onBeforeUnmount(() => document.removeEventListener('keydown', press))
}
