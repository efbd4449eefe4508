import { showFirstAnswers } from './core/api/first-answers.ts'
import { firstLanguage, loadTexts } from './core/i18n/catalogues.ts'

showFirstAnswers()

// The router reads this at its start. An error there, though it is caught, has the browser parse the whole program anew.
sessionStorage['vue-router:scroll'] ??= '{}'

// With its texts at hand, the program need not draw an empty page first. It says itself if they can't be had.
loadTexts(firstLanguage()).catch(() => {})
import('./main.ts')
