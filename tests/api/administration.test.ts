/*
 * Checks what administrators can and cannot do to an instance, its accounts and its spaces, over
 * the API of one running server. The tests change the list of administrators as they go, each
 * keeping the first account on it, since all of them act through its login.
 */
import { cp, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { login, signUp, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor
beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
})
afterAll(() => server.stop())

test('somebody always administers', async () => {
  // Each of these values would leave nobody in charge: a missing account, an empty list, or a
  // reference to a parent that the instance doesn't have.
  for (const $admins of ['noone', '', [], ['authors/gone'], 'parent_contributors', null])
    expect((await admin.patch('', { $admins })).body.code, JSON.stringify($admins)).toBe(
      'instance_needs_admin',
    )
  expect((await admin.delete('authors/admin')).body.code).toBe('instance_needs_admin')

  const ana = (await signUp(server.url, 'ana')).credentials.token_path!
  await admin.patch('', { $admins: ['authors/admin', ana] })
  // With two administrators, the first can go. That leaves one, so the second is refused, and the
  // answer reports both outcomes instead of failing as a whole.
  const folder_slugs = [lastSegment(ana), 'admin']
  const { body } = await admin.post('authors/_removefolders', { folder_slugs })
  expect(body).toEqual({
    success: [lastSegment(ana)],
    failed: [{ folder_slug: 'admin', code: 'instance_needs_admin' }],
  })
  expect((await admin.get('')).status).toBe(200)
})

test('an administrator removes others together with their own account', async () => {
  const eve = await signUp(server.url, 'eve')
  await signUp(server.url, 'fay')
  await admin.patch('', { $admins: ['authors/admin', 'authors/eve'] })
  const { body } = await eve.post('authors/_removefolders', { folder_slugs: ['eve', 'fay'] })
  // Asked for as eve, fay but done as fay, eve: her own account goes last, while her rights still
  // cover the other.
  expect(body).toEqual({ success: ['fay', 'eve'], failed: [] })
})

test('administrators can change a space whose rights come from above it', async () => {
  await admin.post('spaces/_create', {
    title: 'Locked',
    requested_slug: 'locked',
    $admins: 'parent_contributors',
  })
  expect((await admin.patch('spaces/locked', { title: 'Open' })).status).toBe(200)
  const pupil = await signUp(server.url, 'ben')
  expect((await pupil.patch('spaces/locked', { title: 'Mine' })).status).toBe(403)
})

test('a backup opens beside the place that it was copied from', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  // The first server is still running on the original, so the copy must work without disturbing or
  // needing it.
  await cp(server.content, path.join(folder, 'content'), { recursive: true })
  const backup = await startTestServer({ folder })
  expect((await login(backup.url)).credentials.token_path).toBe('authors/admin')
  await backup.stop()
})
