import { ref } from 'vue'
import { app_infos } from '@/core/page/app-infos.ts'
import { wait } from '@/core/values/wait.ts'

/** Some browsers refuse it to pages on a disk. */
const notes: Record<string, string> = app_infos.page_is_standalone_html ? {} : sessionStorage
const NOTE = 'is_drawing_book'

/** Blurs and masks stop a page only some frames after they are there. */
const SETTLED_MS = 2000

/**
 * The last page in this tab stopped while it drew a book: a text or a style sheet can do that. No book is drawn then until
 * somebody asks, so that they can remove the text. A page that has stopped can't say so, and must have noted it before.
 * In a frame, the note may be that of the page around it.
 */
export const has_stopped = ref(window === top && NOTE in notes)

let under_way = 0

function note() {
  if (has_stopped.value) return
  if (under_way && !document.hidden) notes[NOTE] = 'true'
  else delete notes[NOTE]
}
// Who leaves in the midst of it leaves a page that works.
document.addEventListener('visibilitychange', note)

/** A book is drawn from now on, until some work for it has ended. */
export async function noteDrawing(work?: Promise<unknown>) {
  under_way++
  note()
  await work
  await wait(SETTLED_MS)
  under_way--
  note()
}
