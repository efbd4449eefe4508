import { onBeforeUnmount, onMounted, ref } from 'vue'

const ENOUGH = 50

const isAtEnd = () => window.scrollY + window.innerHeight > document.documentElement.scrollHeight - 1

/** Folds the bar away as the page is scrolled down, and brings it back after a determined scroll up. */
export function useFolding() {
  const is_folded = ref(false)
  const scroll_top = ref(0)
  let scrolled_up = 0

  function follow() {
    const step = window.scrollY - scroll_top.value
    scroll_top.value = window.scrollY
    // Nobody scrolls up to the end: the page got shorter, and the bar would cover what is in sight.
    if (step < 0 && scroll_top.value > ENOUGH && isAtEnd()) return
    scrolled_up = step < 0 ? scrolled_up - step : 0
    if (step > 0 && scroll_top.value > ENOUGH) is_folded.value = true
    else if (scrolled_up > ENOUGH) {
      is_folded.value = false
      scrolled_up = 0
    }
  }

  onMounted(() => window.addEventListener('scroll', follow, { passive: true }))
  onBeforeUnmount(() => window.removeEventListener('scroll', follow))
  return { is_folded, scroll_top }
}
