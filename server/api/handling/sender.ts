import type { Call } from './router.ts'

/** Whose work a request brings: queues take turns by them, so that nobody's many wishes hold up everybody. */
export const senderOf = ({ caller: { person, from = '' } }: Call): string => person ?? from
