import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { getCompileCacheDir } from 'node:module'
import { fileURLToPath } from 'node:url'
import { CodedError } from '#common/errors.ts'
import { endWithUs } from '../../exit-handler.ts'
import { untilUnwanted } from '../aside.ts'
import { inMemory, setPriorityOf } from '../run-process.ts'
import type { Job } from './picture-process.ts'

const program = fileURLToPath(new URL('./picture-process.ts', import.meta.url))
/** More than a process for one picture takes. So started, the system ends it before the server where there is less. */
const MOST_KILOBYTES = 6_000_000

/** To start a process takes ten times as long as a look. So each waits for the next picture, and two do so for good. */
const idle = new Map<ChildProcess, NodeJS.Timeout>()
const MOST_IDLE = 2
const PAUSE_MS = 10_000

function rest(child: ChildProcess) {
  const end = () => idle.size > MOST_IDLE && idle.delete(child) && child.kill('SIGKILL')
  idle.set(child, setTimeout(end, PAUSE_MS).unref())
  // a program that has done its work ends though one waits
  child.unref()
  child.channel?.unref()
}

/** Takes the one that has waited least, so that the others come to their end. */
function wake() {
  const [child, end] = [...idle].at(-1) ?? []
  if (!child) return undefined
  clearTimeout(end)
  idle.delete(child)
  child.ref()
  child.channel?.ref()
  return child
}

function start() {
  const { command, args } = inMemory(MOST_KILOBYTES, process.execPath, [program])
  const env = { ...process.env, NODE_COMPILE_CACHE: getCompileCacheDir() }
  const child = spawn(command, args, { env, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] })
  endWithUs(child)
  // the class waits for our only thread, which somebody's hundred photos would keep from its core; films get what both leave
  setPriorityOf(child, 5)
  // this reaches whoever waits for its answer
  child.once('exit', () =>
    child.emit('error', new CodedError('image_too_large', 'This picture takes too much')),
  )
  return child.on('error', () => idle.delete(child))
}

/** A few bytes can ask for days of work, or for all the memory: what does ends only a process of its own. */
export async function apart<Seen>(job: Job): Promise<Seen> {
  const is_look = typeof job.picture === 'string'
  const child = (job.is_light && wake()) || start()
  try {
    // one that couldn't be started has no channel, and one that has just ended can't hear: both say so in a moment
    child.send?.(job, () => {})
    // others may wait for the same look
    const [{ seen, failure }] = await once(child, 'message', is_look ? {} : untilUnwanted())
    // heavy ones leave their memory behind
    if (job.is_light) rest(child)
    if (failure) throw Object.assign(new Error(failure.message), failure)
    return seen
  } finally {
    if (!idle.has(child)) child.kill('SIGKILL')
  }
}
