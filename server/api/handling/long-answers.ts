import { Refusal } from '../../rights/refusal.ts'
import { writeOut } from '../../store/disk/long-texts.ts'
import { limitedToClass } from '../../store/disk/queues.ts'
import type { Call } from './router.ts'

const [reading, waiting] = [limitedToClass(2), limitedToClass(2)]

/**
 * Reads what may hold millions of letters and writes it out: a hundred such answers at once would fill the memory, so each
 * sender gets two at a time. Those that may wait for pictures hold up no others.
 */
export const readInTurn = <Result>(
  call: Call,
  read: () => Promise<Result>,
  { with_pictures = false } = {},
): Promise<Result> =>
  (with_pictures ? waiting : reading)(async () => {
    if (call.request.socket.destroyed) throw new Refusal(499, 'unknown_error', 'Nobody waits for it')
    // behind long ones of their own, somebody could wait for what is said after they were thrown out
    await call.demand()
    return writeOut(read)
  })
