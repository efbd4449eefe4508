import { showFirstAnswers } from './core/api/first-answers.ts'
import { firstLanguage, loadTexts } from './core/i18n/catalogues.ts'

showFirstAnswers()

// The router reads this at its start. An error there, though it is caught, has the browser parse the whole program anew.
sessionStorage['vue-router:scroll'] ??= '{}'

// With its texts at hand, the program need not draw an empty page first. It says itself if they can't be had.
loadTexts(firstLanguage()).catch(() => {})
import('./main.ts')

// Before the first date a tablet reads its calendars for a sixth of a second. Another thread can do that meanwhile.
// It comes last, since the rules of a school's proxy may forbid it.
if (location.pathname !== '/') {
  const code = `new Intl.DateTimeFormat('${firstLanguage()}'); close()`
  new Worker(URL.createObjectURL(new Blob([code])))
}
