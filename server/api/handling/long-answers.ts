import { withLongTexts } from '../../store/disk/long-texts.ts'
import { aMoment } from '../../store/file.ts'
import { demandSender } from './body.ts'
import { untilClosed, type Call } from './router.ts'

/** Reads what may hold millions of letters and writes it out: few such are in memory at once. */
export async function longAnswer<Result>(call: Call, read: () => Promise<Result>): Promise<Result> {
  const answer = await withLongTexts(read, () => demandSender(call))
  // whatever it waited for, somebody could wait for what is said after they were thrown out
  await call.demand()
  return answer
}

/** How long an answer waits for pictures: thousands that wait for somebody who has left would have others turned away. */
export const momentOf = ({ response }: Call) => Promise.race([aMoment(), untilClosed(response)])
