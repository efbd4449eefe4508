import { Refusal } from '../../rights/refusal.ts'
import { limited } from '../../store/disk/queues.ts'
import type { Call } from './router.ts'

/** Whose work a request brings: queues take turns by them, so that nobody's many wishes hold up everybody. */
export const senderOf = ({ caller: { person, from = '' } }: Call): string => person ?? from

const reading = limited(Infinity, 2)

/**
 * Reads what may hold millions of letters: who asks for it a hundred times at once gets one after the other, and holds up
 * nobody else. A school without accounts is one sender, so what may wait for pictures has a line of its own.
 */
export const readInTurn = <Result>(
  call: Call,
  read: () => Promise<Result>,
  { with_pictures = false } = {},
): Promise<Result> =>
  reading(
    () => {
      if (call.request.socket.destroyed) throw new Refusal(499, 'unknown_error', 'Nobody waits for it')
      return read()
    },
    { line: `${senderOf(call)}${with_pictures ? ' with pictures' : ''}` },
  )
