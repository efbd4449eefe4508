import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, it } from 'vitest'
import type { Fields } from '#common/records.ts'
import { runtime } from '../runtime.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { mayEndRights } from './changed-rights.ts'

it.each<[string, Fields, boolean]>([
  ['a new title', { title: 'Hens' }, false],
  [
    'somebody more',
    { $contributors: ['authors/ana', 'authors/ben', 'authors/cyd'], $admins: 'everyone' },
    false,
  ],
  ['some in the place of everyone', { $admins: ['authors/ana'] }, true],
  ['one in the place of another', { $contributors: ['authors/ana', 'authors/cyd'] }, true],
  ['everyone whom the space lets in', { $contributors: 'everyone' }, true],
  ['nobody', { $contributors: null }, true],
  ['a place in no list', { $status: 'invisible' }, false],
  ['a closed door', { $status: 'private' }, true],
  ['no password', { general_password: '', require_signup_to_contribute: false }, false],
  ['the same password', { general_password: 'cows' }, false],
  ['a password', { general_password: 'sesame' }, true],
])('%s may end rights, or not', async (_what, fields, may_end) => {
  const cleanUp = await makeTestContent()
  const folder = path.join(runtime.pathToUserContent, 'spaces/s')
  await mkdir(folder, { recursive: true })
  await writeFile(
    path.join(folder, 'meta.txt'),
    '"$contributors" = ["authors/ana", "authors/ben"]\n"$admins" = "everyone"\n"general_password" = "cows"',
  )
  expect(await mayEndRights('spaces/s', fields)).toBe(may_end)
  await cleanUp()
})
