import { dev } from './dev-log.ts'

/** Lets work go on after its request was answered: a failure is logged and touches nobody else. */
export function inBackground(what: string, work: Promise<unknown>) {
  work.catch((error) => dev.error(`Failed in the background (${what}):`, error))
}
