import { api } from '@/core/api.ts'
import { isKept } from '@/core/page/hold-page.ts'
import { storeWork } from '@/core/page/late.ts'

/** Loads the page again for whoever has logged in or out. Where something would go with it, whoever is there goes on. */
export async function beginAnew(goOn = () => {}) {
  if (!isKept()) await storeWork()
  if (!isKept()) return location.reload()
  api.renewConnection()
  goOn()
}
