import { ref } from 'vue'
import { hub } from '@/core/hub.ts'

/** Whether the settings of the open publication show. They may be asked for while the editor that has them still loads. */
export const shows_settings = ref(false)
hub.on('publication.settings.toggle', () => (shows_settings.value = !shows_settings.value))
hub.on('publication.settings.close', () => (shows_settings.value = false))
