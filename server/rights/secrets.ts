import { createHash, timingSafeEqual } from 'node:crypto'

export const digest_mark = 'sha256:'

const digest = (text: string) => createHash('sha256').update(text).digest()

export const digestOf = (secret: string) => digest_mark + digest(secret).toString('hex')

/** Takes the same time whatever the two have in common. */
export const sameSecret = (one: string, other: string) => timingSafeEqual(digest(one), digest(other))
