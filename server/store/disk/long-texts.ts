import { AsyncLocalStorage } from 'node:async_hooks'
import { limited } from './queues.ts'

const answers = new AsyncLocalStorage<{ written: Promise<void>; place?: Promise<void> }>()
const places = limited(10, 2)

/**
 * Writes out an answer that may hold long texts. Those that do take turns, from however many addresses somebody asks: a
 * hundred at once would fill the memory. Short ones wait for none of them.
 */
export async function writeOut<Written>(write: () => Promise<Written>): Promise<Written> {
  const { promise: written, resolve: leave } = Promise.withResolvers<void>()
  try {
    return await answers.run({ written }, write)
  } finally {
    leave()
  }
}

/** To be awaited before long texts are read for the answer that is being written, as often as one likes. */
export async function placeForLong() {
  const answer = answers.getStore()
  if (!answer) return
  answer.place ??= new Promise((begin) => {
    void places(() => {
      begin()
      return answer.written
    })
  })
  await answer.place
}
