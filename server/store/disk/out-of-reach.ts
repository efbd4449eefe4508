import { CodedError, codeOf, type ErrorCode } from '#common/errors.ts'

const out_of_reach: ErrorCode[] = ['EACCES', 'EBUSY', 'EIO', 'EMFILE', 'EPERM', 'ETIMEDOUT', 'UNKNOWN']

export const isOutOfReach = (error: unknown) => codeOf(error) === 'cant_be_read_now'

/** Reads something. What a program holds, or a sync program hasn't brought yet, is told apart from what isn't there. */
export async function reading<Result>(read: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await read()
  } catch (error) {
    if (!out_of_reach.includes(codeOf(error))) throw error
    throw new CodedError('cant_be_read_now', (error as Error).message)
  }
}
