import { slowDown } from 'express-slow-down'
import { addressOf } from '../store/transfer/network.ts'

/** Lets each address send so many requests a minute at full speed; the others wait a little. */
export const slowEachAddress = (delayAfter: number) =>
  slowDown({
    windowMs: 60_000,
    delayAfter,
    delayMs: () => 100,
    maxDelayMs: 1000,
    // as a whole: by default, all devices of a school's network would count as one
    keyGenerator: addressOf,
    validate: false,
  })
