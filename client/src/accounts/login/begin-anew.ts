import { api } from '@/core/api.ts'
import { isHeld, isKept } from '@/core/page/hold-page.ts'
import { storeWork } from '@/core/page/late.ts'

/** Loads the page again for whoever has logged in or out. Where something would go with it, whoever is there goes on. */
export async function beginAnew(goOn = () => {}) {
  if (!isKept()) await storeWork()
  if (!isKept()) location.reload()
  // the browser asks about words that couldn't be stored, and people may stay
  if (!isHeld()) return
  api.renewConnection()
  goOn()
}
