import { open, readFile } from 'node:fs/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { getPathToUserContent } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'
import { copyFlushed, writeWhole } from './aside.ts'

useTestContent()

let handles: { sync(): Promise<void> }
beforeEach(async () => {
  const file = await open(getPathToUserContent('meta.txt'))
  handles = Object.getPrototypeOf(file)
  await file.close()
})

test.for([
  ['EINVAL', undefined],
  ['EBADF', undefined],
  ['EIO', 'EIO'],
  ['ENOSPC', 'ENOSPC'],
])('where a flush ends with %s, writing ends with %s', async ([code, expected]) => {
  vi.spyOn(handles, 'sync').mockRejectedValue(Object.assign(new Error('flush'), { code }))
  const [text, copy] = ['text.md', 'copy.md'].map((name) => getPathToUserContent(name)) as [string, string]
  const outcome = await writeWhole(text, 'words')
    .then(() => copyFlushed(text, copy))
    .then(() => undefined, codeOf)
  expect(outcome).toBe(expected)
  if (!expected) expect(await readFile(copy, 'utf8')).toBe('words')
})
