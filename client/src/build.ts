import { showFirstAnswers } from './core/api/first-answers.ts'

showFirstAnswers()

// The router reads this at its start. An error there, though it is caught, has the browser parse the whole program anew.
sessionStorage['vue-router:scroll'] ??= '{}'
import('./main.ts')
