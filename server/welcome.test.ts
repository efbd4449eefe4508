/*
 * Runs the greeting of a server start against test content and reads what it prints. Whether a
 * password appears depends on what the administrator's account and the settings already hold, so
 * the tests prepare one of the two, call the start and then try to log in with the result.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { dev } from './log/dev-log.ts'
import { runtime } from './runtime.ts'
import { login } from './rights/login.ts'
import { useTestContent } from './store/testing/setup.ts'
import { welcome } from './welcome.ts'

const path_to_folder = 'authors/admin'

// The account exists but has no password, which is what makes the start draw one.
useTestContent(async () => {
  const folder = path.join(runtime.pathToUserContent, path_to_folder)
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(folder, 'meta.txt'), 'name = "admin"')
})

/** The password that the start shows, if it shows one. */
async function shownPassword() {
  // Spying again on the same method gives the same mock, so without clearing, a second start would
  // seem to show the password of the first.
  const print = vi
    .spyOn(console, 'log')
    .mockClear()
    .mockImplementation(() => {})
  await welcome()
  return /with the password +(\S+)/.exec(print.mock.calls.flat().join('\n'))?.[1]
}

test('the first start shows a password for the administrator, later ones keep it', async () => {
  const submitted_password = (await shownPassword())!
  await login({ path_to_folder, submitted_password, from: 'here' })
  expect(await shownPassword()).toBeUndefined()
  await login({ path_to_folder, submitted_password, from: 'here' })
})

test('a password chosen in the settings is not shown, and may be written as a number', async () => {
  runtime.settings.default_admin_password = 1234
  expect(await shownPassword()).toBeUndefined()
  await login({ path_to_folder, submitted_password: '1234', from: 'here' })
})

test('requests don’t push the password out of the terminal before somebody has logged in', async () => {
  process.stdout.isTTY = true
  expect(await shownPassword()).toBeDefined()
  // Showing a password has switched the request log off, and it stays off until somebody calls
  // hideRequests(false).
  const print = vi.mocked(console.log).mockClear()
  dev.logapi('a visit')
  expect(print).not.toHaveBeenCalled()
  dev.hideRequests(false)
  dev.logapi('a visit')
  expect(print).toHaveBeenCalledOnce()
})

test('a slip in the account of the administrator is told with its file', async () => {
  const file = path.join(runtime.pathToUserContent, path_to_folder, 'meta.txt')
  // The closing quote is missing, so reading fails with something other than ENOENT: that is
  // reported, and no password is drawn.
  await writeFile(file, 'name = "admin')
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await shownPassword()).toBeUndefined()
  expect(complain.mock.calls.join()).toMatch(/admin.meta\.txt can't be read/)
})
