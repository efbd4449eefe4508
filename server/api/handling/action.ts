import { codeOf, type CodedError, type ErrorCode } from '#common/errors.ts'
import type { Fields } from '#common/records.ts'
import { inBackground } from '../../log/background.ts'
import { dev } from '../../log/dev-log.ts'
import { journal } from '../../log/journal.ts'
import { Refusal } from '../../rights/refusal.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { demandUnmoved } from './moved.ts'
import type { Place } from './place.ts'
import type { Call, Handler } from './router.ts'

export interface Action {
  /** What the journal calls it. */
  event: string
  /** What the journal says it was about, when the outcome says nothing of its own. */
  about: (call: Call) => Fields
  /** Begins the log line of a failure: "Failed to remove folder spaces/x". */
  failure: (call: Call) => string
  /** The status of a failure. */
  status?: number
  /** Pages of other sites may read the answer: they show folders of this instance. */
  any_origin?: boolean
  /** The answer and the journal carry more of a failure than others, for those who look for its cause. */
  tells_more?: boolean
  run: (call: Call) => Promise<Outcome>
}

export interface Outcome {
  answer?: unknown
  /** The answer where it is written out already. */
  json?: string | Buffer
  outcome?: 'success' | 'partial' | 'partial_success' | 'error'
  details?: Fields
  /** History lines and notices: what nobody waits for. */
  afterwards?: () => unknown
}

/** Nothing was done: names that could lead out of their folder, or a change that came too late. */
const refused = new Map<ErrorCode, number>([
  ['invalid_filename', 400],
  ['invalid_path', 400],
  ['changed_meanwhile', 412],
])

/** A handler that works, writes its journal line, answers, and only then tells everybody else. */
export function action({
  event,
  about,
  failure,
  status = 500,
  any_origin,
  tells_more,
  run,
}: Action): Handler {
  return async (call) => {
    const { response } = call
    // who removes their own account is nobody afterwards
    const { person } = call.caller
    const tell = (outcome: string, details: Fields) =>
      journal.log({ from: 'api2', event, details: { outcome, ...details, author_path: person } })
    let done: Outcome
    try {
      done = await run(call)
    } catch (error) {
      if (error instanceof Refusal) throw error
      // thousands may do so at once, and each line of the journal keeps everybody waiting
      if (codeOf(error) === 'upload_aborted') throw new Refusal(499, 'upload_aborted')
      if (codeOf(error) === 'ENOENT') await demandUnmoved(call)
      const error_message = logFailure(failure(call), error)
      const record = errorRecord(error)
      tell('error', { ...about(call), error_message, ...(tells_more && { error_code: record.code }) })
      response
        .status(refused.get(record.code) ?? status)
        .json({ ...record, ...(tells_more && { message: error_message }) })
      return
    }
    tell(done.outcome ?? 'success', done.details ?? about(call))
    // What is written out already had its turn, and thousands of such would fill the memory. And pages keep what they hear
    // last: of two changes, the later one must not be told first.
    if (done.json === undefined && !done.afterwards) await giveWay()
    if (any_origin) response.set('Access-Control-Allow-Origin', '*')
    if (done.json === undefined) response.json(done.answer)
    else response.type('json').send(done.json)
    if (done.afterwards) inBackground(`Post-response operation failed in ${event}`, later(done.afterwards))
  }
}

/** For actions about what their address names. */
export const named =
  (...names: (keyof Place)[]) =>
  ({ place }: Call): Fields =>
    Object.fromEntries(names.map((name) => [name, place[name]]))

/** Turns a failure of either kind into a rejection. */
const later = async (work: () => unknown) => work()

/** Logs what failed and answers with why. A failure without a code was not foreseen: its origin is told as well. */
export function logFailure(what: string, error: unknown): string {
  const { message, cause } = error instanceof Error ? error : { message: String(error) }
  const why = cause instanceof Error ? cause.message : message
  dev.error(`${what}: ${why}`, ...(codeOf(error) === 'unknown_error' ? [error] : []))
  return why
}

export function errorRecord(error: unknown) {
  return { code: codeOf(error), err_infos: (error as CodedError | undefined)?.err_infos }
}
