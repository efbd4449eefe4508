import { slowDown } from 'express-slow-down'

/** Lets each address send so many requests a minute at full speed; the others wait a little. */
export const slowEachAddress = (delayAfter: number) =>
  slowDown({
    windowMs: 60_000,
    delayAfter,
    delayMs: () => 100,
    maxDelayMs: 1000,
    // by default all devices of a school's network would count as one
    ipv6Subnet: false,
    validate: false,
  })
