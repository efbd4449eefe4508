import { shallowRef, watch, type Ref } from 'vue'
import { keepFocus } from '../lists/keep-focus.ts'

/** Where dialogs are drawn. A text that somebody wrote may hold an element of this name, but never there. */
export const DIALOGS = ':is(body, body > #app) > #destination'

/**
 * What fills the screen, such as a map. The browser neither shows nor reaches anything beside it, so dialogs and notices
 * are drawn in it; a film has no room for them.
 */
export const filling_screen = shallowRef<HTMLElement>()

document.addEventListener('fullscreenchange', () => {
  const element = document.fullscreenElement
  const has_room = element instanceof HTMLElement && !element.matches('video, iframe, img, canvas')
  filling_screen.value = has_room ? element : undefined
})

/** Where a dialog is drawn. What it was opened in may shrink again while the dialog stays. */
export function useDialogPlace(dialog: Ref<HTMLElement | undefined>, is_on_top: Ref<boolean>) {
  const place = shallowRef<HTMLElement | typeof DIALOGS>(filling_screen.value ?? DIALOGS)

  watch(filling_screen, (element) => {
    if (place.value !== element) keepFocus(() => (place.value = DIALOGS))
  })

  // The page is asleep behind other dialogs; here it holds the dialog, so all that lies beside it sleeps instead.
  watch(
    [dialog, place, is_on_top],
    (_now, _before, onCleanup) => {
      if (!dialog.value || !is_on_top.value || place.value === DIALOGS) return
      const others = [...place.value.children].filter(
        (element): element is HTMLElement =>
          element instanceof HTMLElement &&
          element !== dialog.value &&
          !element.inert &&
          element.role !== 'status',
      )
      for (const element of others) element.inert = true
      onCleanup(() => others.forEach((element) => (element.inert = false)))
    },
    { flush: 'post' },
  )

  return place
}
