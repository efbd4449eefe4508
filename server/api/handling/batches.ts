import type { ErrorCode } from '#common/errors.ts'
import { Refusal } from '../../rights/refusal.ts'

/** The distinct names of a list in a request; one that doesn't pass the gate refuses them all. */
export function namesIn(
  list: unknown,
  most: number,
  passes: (name: unknown) => name is string,
  code: ErrorCode,
  too_many: ErrorCode = 'batch_too_large',
): string[] {
  if (!Array.isArray(list) || list.length === 0) throw new Refusal(400, code)
  if (list.length > most) throw new Refusal(400, too_many)
  if (!list.every((name) => passes(name) && !name.includes('..'))) throw new Refusal(400, code)
  return [...new Set<string>(list)]
}

export const outcomeOf = (done: unknown[], failed: unknown[]) =>
  failed.length === 0 ? 'success' : done.length === 0 ? 'error' : 'partial'
