import { CodedError, codeOf } from '#common/errors.ts'
import type { Fields } from '#common/records.ts'
import { inBackground } from '../log/background.ts'
import { dev } from '../log/dev-log.ts'
import { journal } from '../log/journal.ts'
import { Refusal } from '../rights/refusal.ts'
import type { Place } from './place.ts'
import type { Call, Handler } from './router.ts'

export interface Action {
  /** What the journal calls it. */
  event: string
  /** What the journal says it was about, when the outcome says nothing of its own. */
  about: (keyof Place)[]
  /** Begins the log line of a failure: "Failed to remove folder spaces/x". */
  failure: (call: Call) => string
  /** The status of a failure. */
  status?: number
  /** Pages of other sites may read the answer: they show folders of this instance. */
  any_origin?: boolean
  run: (call: Call) => Promise<Outcome>
}

export interface Outcome {
  answer: unknown
  outcome?: 'success' | 'partial' | 'error'
  details?: Fields
  /** History lines and notices: what nobody waits for. */
  afterwards?: () => unknown
}

/** A handler that works, writes its journal line, answers, and only then tells everybody else. */
export function action({ event, about, failure, status = 500, any_origin, run }: Action): Handler {
  return async (call) => {
    const { place, caller, response } = call
    const tell = (outcome: string, details: Fields) =>
      journal.log({ from: 'api2', event, details: { outcome, ...details, author_path: caller.person } })
    const subject = Object.fromEntries(about.map((name) => [name, place[name]]))

    let done: Outcome
    try {
      done = await run(call)
    } catch (error) {
      if (error instanceof Refusal) throw error
      const error_message = error instanceof Error ? error.message : String(error)
      dev.error(`${failure(call)}: ${error_message}`)
      tell('error', { ...subject, error_message })
      response.status(status).json(errorRecord(error))
      return
    }
    tell(done.outcome ?? 'success', done.details ?? subject)
    if (any_origin) response.set('Access-Control-Allow-Origin', '*')
    response.json(done.answer)
    if (done.afterwards) inBackground(`Post-response operation failed in ${event}`, later(done.afterwards))
  }
}

/** Turns a failure of either kind into a rejection. */
const later = async (work: () => unknown) => work()

export function errorRecord(error: unknown) {
  return { code: codeOf(error), err_infos: (error as CodedError | undefined)?.err_infos }
}
