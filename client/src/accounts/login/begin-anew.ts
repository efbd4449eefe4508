import { hasCaptures } from '@/capture/keeping/undecided.ts'
import { api } from '@/core/api.ts'
import { storeWork } from '@/core/page/late.ts'

/**
 * Loads the page again for whoever has logged in, once everything is stored. Where something was captured meanwhile, it
 * would go with the page: whoever is there goes on.
 */
export async function beginAnew(goOn = () => {}) {
  if (!hasCaptures()) await storeWork()
  if (!hasCaptures()) return location.reload()
  api.renewConnection()
  goOn()
}
