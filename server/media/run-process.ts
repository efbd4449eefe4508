import { execFile, type ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { setPriority } from 'node:os'
import { isAbsolute } from 'node:path'
import { codeOf } from '#common/errors.ts'
import { endWithUs } from '../exit-handler.ts'
import { dev } from '../log/dev-log.ts'
import { untilUnwanted } from './aside.ts'

interface Program {
  command: string
  args: string[]
  timeout_ms?: number
  allow_non_zero_exit?: boolean
}

/**
 * How a program is started that may take so much memory and no more. A machine that has less ends it first, before
 * anything else. Only Linux knows such limits.
 */
export function inMemory(kilobytes: number, command: string, args: string[]) {
  // one that isn't installed yet must fail as such
  if (process.platform !== 'linux' || (isAbsolute(command) && !existsSync(command))) return { command, args }
  const limits = `{ echo 1000 > /proc/self/oom_score_adj; } 2> /dev/null; ulimit -d ${kilobytes}`
  // a server that is killed can't end a film of hours; on some systems this program is missing, or can't do it
  const end_with_us = 'setpriv --pdeathsig KILL'
  const with_us = `${end_with_us} true 2> /dev/null && exec ${end_with_us} "$0" "$@"`
  return { command: 'sh', args: ['-c', `${limits}; ${with_us}; exec "$0" "$@"`, command, ...args] }
}

/** The higher, the more it leaves to others. */
export function setPriorityOf({ pid }: ChildProcess, priority: number) {
  try {
    if (pid && priority) setPriority(pid, priority)
  } catch (error) {
    dev.logverbose('The priority stays as it was:', error)
  }
}

/** Runs an outside program and gives what it wrote. */
export function runProcess({ command, args, timeout_ms = 10_000, allow_non_zero_exit = false }: Program) {
  return new Promise<{ stdout: string; stderr: string; code: number }>((resolve, reject) => {
    let late = false
    const child = execFile(
      command,
      args,
      { maxBuffer: 64 * 1024 * 1024, ...untilUnwanted() },
      (error, stdout, stderr) => {
        clearTimeout(limit)
        const code = error?.code ?? 0
        if (late) reject(new Error(`Process timeout for ${command}`))
        else if (typeof code !== 'number' || error?.signal) reject(error)
        else if (code === 0 || allow_non_zero_exit) resolve({ stdout, stderr, code })
        else reject(failed(`${command} exited with code ${code}: ${stderr || stdout}`, code))
      },
    )
    const limit = setTimeout(() => {
      late = true
      child.kill('SIGKILL')
    }, timeout_ms)
    endWithUs(child)
    child.stdin?.end()
  })
}

/** Whether something failed only because a program isn't installed yet. */
export function lacksProgram(error: unknown): boolean {
  const { cause = error } = error as Error
  return codeOf(cause) === 'ENOENT' && String((cause as NodeJS.ErrnoException).syscall).startsWith('spawn')
}

function failed(message: string, exit_code: number) {
  return Object.assign(new Error(message), { code: 'process_non_zero_exit', exit_code })
}
