import type { Request, Response } from 'express'
import { LRUCache } from 'lru-cache'
import { mark_header } from '#common/request-marks.ts'
import type { Call } from './router.ts'

const MOST_CHARACTERS = 20_000_000

/** What was answered to requests that changed something, in case they come again. */
const answers = new LRUCache<string, string>({
  maxSize: MOST_CHARACTERS,
  sizeCalculation: (answer, key) => answer.length + key.length,
})
const under_way = new Map<string, { response: Response; over: Promise<unknown> }>()

/**
 * Runs a request, unless it was sent before, by the same person to the same address: then it gets the answer of the
 * first time. One that failed made nothing, so it is tried anew.
 */
export async function runOnce({ request, response, caller }: Call, run: () => Promise<unknown>) {
  const mark = markOf(request)
  if (!mark) return run()
  const key = [mark, caller.person, request.method, request.originalUrl].join(' ')
  for (let first; (first = under_way.get(key));) {
    // a tablet that changed its network asks anew for what the first connection will never bring whole, there or back
    const { req, headersSent, writableEnded } = first.response
    if (!req.complete || (headersSent && !writableEnded)) first.response.destroy()
    await first.over
  }
  const answer = answers.get(key)
  if (answer !== undefined) return response.type('json').send(answer)

  const send = response.json.bind(response)
  response.json = (body) => {
    // what a login answers is kept nowhere
    if (response.statusCode === 200 && response.get('Cache-Control') !== 'no-store')
      answers.set(key, JSON.stringify(body))
    return send(body)
  }
  const work = run()
  const over = work.catch(() => {}).finally(() => under_way.delete(key))
  under_way.set(key, { response, over })
  return work
}

function markOf({ method, headers }: Request): string | undefined {
  const mark = headers[mark_header]
  return method !== 'GET' && typeof mark === 'string' && mark.length < 100 ? mark : undefined
}
