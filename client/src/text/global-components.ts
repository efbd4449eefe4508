import CollaborativeEditor3 from './CollaborativeEditor3.vue'
import TextEditor from './TextEditor.vue'

/** What this room gives to every template. */
export const textComponents = { CollaborativeEditor3, TextEditor }
