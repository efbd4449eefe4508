import { ref } from 'vue'
import { is_captured } from './publication-ready.ts'

/** The page is for a printer or a capture: it shows everything at once, also what people scroll or leaf to. */
export const shows_whole_page = ref(is_captured)
window.addEventListener('beforeprint', () => (shows_whole_page.value = true))
window.addEventListener('afterprint', () => (shows_whole_page.value = is_captured))
