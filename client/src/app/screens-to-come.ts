import type { FunctionalComponent } from 'vue'
import { screens_to_come } from '@/core/page/screens.ts'

/**
 * Screens that the frame shows and whose rooms aren't built yet. Whoever builds one imports it where this file's
 * line is imported now, and takes out the line and its `isThere`; the file goes with the last of them.
 */
type None = Record<never, never>

/** Left out until it is there. */
function toCome<Props = None, Emits extends Record<string, (...payload: never[]) => void> = None>() {
  const screen: FunctionalComponent<Props, Emits> = () => null
  screen.inheritAttrs = false
  return screen
}

/** A screen behind a button, which stays away as long as there is nothing to open. */
function behindButton<Props = None>(name: Parameters<typeof screens_to_come.add>[0]) {
  screens_to_come.add(name)
  return toCome<Props, { close: () => void }>()
}

export const AdminSettings = behindButton<{ starting_tab?: string }>('AdminSettings')
