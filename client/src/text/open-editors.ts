import { ref } from 'vue'

/** How many texts somebody edits on this page. What would take them from the screen can wait. */
export const open_editors = ref(0)
