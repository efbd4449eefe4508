import { setTimeout as wait } from 'node:timers/promises'
import { lineNow, takeTurns } from '../store/disk/queues.ts'
import { allowance } from './allowance.ts'

/**
 * Bytes that all windows together hear of what somebody changes: half of what a school's line brings. Whoever filled it would
 * have everybody hear of each other seconds later.
 */
const news = allowance({ free: 5_000_000, pause: 1 / 3000 })

const whose = () => lineNow().slice(0, 2).join(' ')

/** Counts what others hear of a change for whoever made it. */
export const countNews = (bytes: number) => void news.owe(whose(), bytes)

/** Makes a change. While the last ones of the same person are still being told, the next ones are made one by one. */
export async function inPace<Result>(change: () => Promise<Result>): Promise<Result> {
  let made: Promise<Result> | undefined
  await takeTurns(`changes of ${whose()}`, async () => {
    const debt = news.debtOf(whose())
    if (debt === 0) return
    await wait(debt)
    made = change()
    // long work tells little, and a class may share the account
    await Promise.race([made.catch(() => {}), wait(1000)])
  })
  return made ?? change()
}
