/*
 * Checks that a program started through `inMemory` still runs, with clean output, where `setpriv`
 * doesn't know its option.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { inMemory, runProcess } from './run-process.ts'

test.runIf(process.platform === 'linux')(
  'programs run where the system can’t end them with the server',
  async () => {
    const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
    onTestFinished(() => rm(folder, { recursive: true }))
    // The trial run with `true` fails on this, its complaint goes to /dev/null, and the last
    // `exec` starts `echo` directly.
    await writeFile(path.join(folder, 'setpriv'), '#!/bin/sh\necho "unrecognized option $1" >&2; exit 1')
    await chmod(path.join(folder, 'setpriv'), 0o755)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    const { stdout, stderr } = await runProcess(inMemory(1_000_000, 'echo', ['here', 'I am']))
    expect([stdout, stderr]).toEqual(['here I am\n', ''])
  },
)
