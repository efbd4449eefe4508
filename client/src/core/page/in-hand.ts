import { ref } from 'vue'

/**
 * How many texts are written, films recorded, shapes drawn and dialogs filled in on this page. What would take them from
 * the screen can wait.
 */
export const in_hand = ref(0)
