import { CodedError, type ErrorCode } from '#common/errors.ts'

/** Ends a request before anything was done, with the status that tells why. */
export class Refusal extends CodedError {
  status: number

  constructor(status: number, code: ErrorCode, message?: string) {
    super(code, message)
    this.status = status
  }
}
