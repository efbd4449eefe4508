import { nextTick, onScopeDispose, ref } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { hub, type HubEvents } from '@/core/hub.ts'

const SCROLL_TO = 'publication.story.scrollTo.'

/**
 * A module far from the window isn't made, so it can't hear that the page shall scroll to it, as a map asks when its
 * pin is chosen. This names it, so that it is made, and then calls it again.
 */
export function useCalledModule({ isWaiting }: { isWaiting: (path: ContentPath) => boolean }) {
  const called = ref<ContentPath>()

  async function listen(name: keyof HubEvents, payload: unknown) {
    const path = name.startsWith(SCROLL_TO) && name.slice(SCROLL_TO.length)
    if (!path || !isWaiting(path)) return
    called.value = path
    await nextTick()
    hub.emit(`${SCROLL_TO}${path}`, payload as ScrollIntoViewOptions | undefined)
  }
  hub.on('*', listen)
  onScopeDispose(() => hub.off('*', listen))

  return called
}
