import { existsSync, readdirSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import type { Request, Response } from 'express'
import { expect, test, vi } from 'vitest'
import { getPathToUserContent } from '../store/paths.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { guard, isInternal } from './guard.ts'

/** As Windows does, and Linux with a disk from there. */
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  const onDisk = (path: string) => path.replace('TOKENS~1.JSO', 'tokens.json').replace('META.TXT', 'meta.txt')
  const existsSync = vi.fn((path: string) => fs.existsSync(onDisk(path)))
  const readdirSync = vi.fn(fs.readdirSync)
  return { ...fs, existsSync, readdirSync, realpathSync: { native: (path: string) => path } }
})

test.for([
  '/meta.txt',
  '/spaces/x/meta.txt',
  '/SPACES/X/META.TXT',
  '/spaces/x/%6Deta.txt',
  '/authors/ada/meta%202.txt',
  '/authors/ada/meta-LAPTOP.txt',
  '/tokens%202.json',
  '/chats%202/a/message-1.txt',
  '/spaces/x/./meta.txt',
  '/tokens.json',
  '/tokens.json/.',
  '/tokens.json.',
  '/tokens.json::$DATA',
  '/token%C5%BF.json',
  '/a/tokens.json',
  '/a%2F..%2Ftokens.json',
  '/journal',
  '/journal::$INDEX_ALLOCATION/2024-01-01_10-00-00.jsonl',
  '//journal/2024-01-01_10-00-00.jsonl',
  '/x/../journal/2024-01-01_10-00-00.jsonl',
  '/spaces/x/meta_archive.jsonl',
  '/archives/chats/a/message-1/2.txt',
  '/chats/a/message-1.txt',
  '//chats/a/message-1.txt',
  '/%5Cchats/a/message-1.txt',
  '/spaces%5C..%5Cchats/a/message-1.txt',
  '/...//chats/a/message-1.txt',
  // some systems take a backslash for a letter, and see only the last detour
  '/meta.txt/a%5C..%5C..%5Cb/..',
  '/chats/a/message-1.txt/a%5C..%5C..%5C..%5C..%5Cb/..',
  '/ch%E2%80%8Cats/a/message-1.txt',
  '/authors/mia/chat-read-index-1.meta.txt',
])('%s is for the server alone', (address) => {
  expect(isInternal(address)).toBe(true)
})

test.for([
  '/',
  '/journal-notes',
  '/spaces/journal/x.jpg',
  '/spaces/x/projects/y/photo.jpg.meta.txt',
  '/thumbs/spaces/x/a.jpg.50.jpeg',
  '/100%.jpg',
  '/spaces/x/projects/y/a~1.jpg',
  '/spaces/x/projects/y/tokens-of-love.json',
  '/spaces/x/projects/y/metals.txt',
])('%s is for everybody', (address) => {
  expect(isInternal(address)).toBe(false)
})

test('a text that somebody called "meta-notes" opens', async () => {
  const clean = await makeTestContent()
  const project = getPathToUserContent('spaces/x/projects/y')
  await mkdir(project, { recursive: true })
  await writeFile(`${project}/meta-notes.txt.meta.txt`, '')
  expect(isInternal('/spaces/x/projects/y/meta-notes.txt')).toBe(false)
  expect(isInternal('/spaces/x/projects/y/meta-LAPTOP.txt')).toBe(true)
  await clean()
})

function opens(path: string) {
  const next = vi.fn()
  const response = { status: () => response, type: () => response, send: () => response }
  guard({ path, query: {} } as Request, response as unknown as Response, next)
  return next.mock.calls.length === 1
}

test('a text opens by the name that it was given, and nothing by one that the disk made up', async () => {
  const clean = await makeTestContent()
  for (const name of ['notes~1.txt', 'tokens.json']) await writeFile(getPathToUserContent(name), '')
  expect(['/notes~1.txt', '/TOKENS~1.JSO'].map(opens)).toEqual([true, false])
  // there may be a hundred thousand others beside it
  vi.mocked(readdirSync).mockClear()
  expect(opens('/notes~1.txt')).toBe(true)
  expect(readdirSync).not.toHaveBeenCalled()
  await clean()
})

test('a name of thousands of points has nobody wait while the disk is asked about each', () => {
  vi.mocked(existsSync).mockClear()
  expect(opens(`/thumbs/x${'.1'.repeat(7000)}`)).toBe(false)
  expect(vi.mocked(existsSync).mock.calls.length).toBeLessThan(200)
})

test('an address of points alone keeps nobody waiting', () => {
  expect(isInternal(`/${'.'.repeat(400_000)}x`)).toBe(false)
})
