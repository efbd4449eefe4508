import { CodedError, codeOf, type ErrorCode } from '#common/errors.ts'

const out_of_reach: ErrorCode[] = ['EACCES', 'EBUSY', 'EIO', 'EMFILE', 'EPERM', 'ETIMEDOUT', 'UNKNOWN']

/** Whether something is there all the same: its record may also be damaged, and come back from a backup. */
export const isOutOfReach = (error: unknown) =>
  ['cant_be_read_now', 'record_is_damaged'].includes(codeOf(error))

/** Reads something. What a program holds, or a sync program hasn't brought yet, is told apart from what isn't there. */
export async function reading<Result>(read: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await read()
  } catch (error) {
    if (!out_of_reach.includes(codeOf(error))) throw error
    throw new CodedError('cant_be_read_now', (error as Error).message)
  }
}
