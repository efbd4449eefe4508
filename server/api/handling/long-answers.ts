import { Refusal } from '../../rights/refusal.ts'
import { withLongTexts } from '../../store/disk/long-texts.ts'
import { limited } from '../../store/disk/queues.ts'
import { aMoment } from '../../store/file.ts'
import { untilClosed, type Call } from './router.ts'

const [reading, waiting] = [limited(Infinity, 2), limited(Infinity, 2)]

/**
 * Reads what may hold millions of letters and writes it out, two answers at a time for each sender. Those that may wait for
 * pictures hold up no others.
 */
export const readInTurn = <Result>(
  call: Call,
  read: () => Promise<Result>,
  { with_pictures = false } = {},
): Promise<Result> =>
  (with_pictures ? waiting : reading)(async () => {
    if (call.request.socket.destroyed) throw new Refusal(499, 'unknown_error', 'Nobody waits for it')
    const answer = await withLongTexts(read)
    // whatever it waited for, somebody could wait for what is said after they were thrown out
    await call.demand()
    return answer
  })

/** How long an answer waits for pictures: thousands that wait for somebody who has left would have others turned away. */
export const momentOf = ({ response }: Call) => Promise.race([aMoment(), untilClosed(response)])
