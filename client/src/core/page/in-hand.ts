import { ref } from 'vue'

/** How many texts are written and films recorded on this page. What would take them from the screen can wait. */
export const in_hand = ref(0)
