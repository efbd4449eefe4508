/*
 * Checks who gets into an account with `login`, and how long others are kept waiting. The first
 * tests count guesses: wrong passwords are limited for each account and address, while right ones
 * are free. Those after a restart send many attempts at once and compare how many were answered
 * when a certain one was through, so they rely on the turns of `workFor` and not on a clock. The
 * last one measures processor time.
 */
import { randomUUID, scryptSync } from 'node:crypto'
import { appendFile } from 'node:fs/promises'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { workFor } from '../store/disk/queues.ts'
import { createFolder, updateFolder } from '../store/folder.ts'
import { getPathToUserContent } from '../store/paths.ts'
import { hashPassword } from '../store/records/passwords.ts'
import { useTestContent } from '../store/testing/setup.ts'
import { login } from './login.ts'

useTestContent(async () => {
  await createFolder({
    path_to_type: 'authors',
    data: { name: 'Ana', requested_slug: 'ana', $password: 'a' },
  })
})

const path_to_folder = 'authors/ana'
const signIn = (submitted_password: string, from = '10.0.0.1', browser?: string) =>
  login({ path_to_folder, submitted_password, from, browser }).then(
    () => 'in',
    ({ code }) => code as string,
  )

test('an account opens with its password alone, and never without one', async () => {
  expect(await signIn('a')).toBe('in')
  expect(await signIn('b')).toBe('submitted_password_is_wrong')
  await updateFolder({ path_to_folder, data: { $password: '' } })
  // An empty password in the folder counts as none and is refused before anything is compared, so
  // an empty one doesn't match it.
  expect(await signIn('')).toBe('no_password_for_folder')
})

test('whoever guesses soon gets no further, and keeps nobody else out', async () => {
  const now = performance.now()
  // With the clock standing still no guess comes back, however long the 300 attempts take.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now)
  const guesses = await Promise.all(Array.from({ length: 300 }, (_, pin) => signIn(`${pin}`, 'here')))
  expect(guesses.filter((code) => code === 'submitted_password_is_wrong')).toHaveLength(50)
  expect(guesses.filter((code) => code === 'too_many_guesses')).toHaveLength(250)
  expect(await signIn('a', 'here')).toBe('too_many_guesses')
  expect(await signIn('a', 'elsewhere')).toBe('in')

  clock.mockReturnValue(now + 5001)
  expect(await signIn('a', 'here')).toBe('in')
  // The pause gave back one guess. The right password left it unused, this wrong one takes it, and
  // so the next attempt is refused.
  expect(await signIn('guess', 'here')).toBe('submitted_password_is_wrong')
  expect(await signIn('a', 'here')).toBe('too_many_guesses')
  clock.mockRestore()
})

test('a neighbour who guesses without a pause keeps no owner out of a browser that knows the way', async () => {
  expect(await signIn('a', 'wifi', 'her tablet')).toBe('in')
  const guess = (browser?: string) =>
    Promise.all(Array.from({ length: 60 }, (_, pin) => signIn(`${pin}`, 'wifi', browser)))
  await guess()
  expect(await signIn('a', 'wifi')).toBe('too_many_guesses')
  expect(await signIn('a', 'wifi', 'his tablet')).toBe('too_many_guesses')
  expect(await signIn('a', 'wifi', 'her tablet')).toBe('in')
  expect(await guess('her tablet')).toContain('too_many_guesses')

  // whoever knew the former password guesses like everybody
  await updateFolder({ path_to_folder, data: { $password: 'b' } })
  // What her tablet had given was the former password, so it falls back on the guesses of the
  // address, and those are spent.
  expect(await signIn('b', 'wifi', 'her tablet')).toBe('too_many_guesses')
  await updateFolder({ path_to_folder, data: { $password: 'a' } })
})

test('the same wrong password counts once, until it is the right one', async () => {
  for (let n = 0; n < 200; n++) expect(await signIn('old', 'class')).toBe('submitted_password_is_wrong')
  expect(await signIn('a', 'class')).toBe('in')
  // What was wrong before must not stay wrong once the stored password changes.
  await updateFolder({ path_to_folder, data: { $password: 'old' } })
  expect(await signIn('old', 'class')).toBe('in')
})

test('two classes with one account get in at eight o’clock', async () => {
  // 60 at once are more than the 50 guesses, so right passwords must not use them up.
  const all = await Promise.all(Array.from({ length: 60 }, () => signIn('a', 'school')))
  expect(new Set(all)).toEqual(new Set(['in']))
})

describe('after a restart, when nobody has given their password yet', () => {
  const accounts = Array.from({ length: 20 }, (_, n) => `pupil${n}`)
  let stored: string
  const enter = (name: string, submitted_password: string) =>
    login({ path_to_folder: `authors/${name}`, submitted_password, from: 'school' }).catch(({ code }) => code)

  beforeEach(async () => {
    const salt = randomUUID()
    stored = `${scryptSync('c', salt, 64).toString('hex')}.${salt}`
    for (const name of [...accounts, 'cleo']) {
      await createFolder({ path_to_type: 'authors', data: { name, requested_slug: name } })
      // Written straight into the file, so the server hasn't seen the password being set and has
      // to test it the slow way.
      await appendFile(getPathToUserContent('authors', name, 'meta.txt'), `"$password" = "${stored}"\n`)
    }
  })

  test('whoever tries a hundred passwords at once holds up nobody beside them', async () => {
    let answered = 0
    // Of the 100, 50 are over the limit and fail at once. Fewer than 60 answers thus means that
    // fewer than 10 slow tests ended before Cleo's.
    const all = Array.from({ length: 100 }, (_, pin) => enter('pupil0', `${pin}`).then(() => answered++))
    expect(await enter('cleo', 'c')).toBe(stored)
    // the others of the hundred were refused at once
    expect(answered).toBeLessThan(60)
    await Promise.all(all)
  })

  test('visitors who set passwords keep nobody from logging in', async () => {
    let count = 0
    // These stand in lines of `visitors at school`, logins in those of `logins at school`, so Cleo
    // takes turns with one sender and not with 40.
    const set = (_: unknown, n: number) =>
      workFor(['visitors at school', `${n}`], () => hashPassword({ password: 'a' })).then(() => count++)
    const all = Array.from({ length: 40 }, set)
    expect(await enter('cleo', 'c')).toBe(stored)
    expect(count).toBeLessThan(20)
    await Promise.all(all)
  })

  test('whoever tries the accounts of a whole school without a pause keeps nobody out', async () => {
    let tested = 0
    const tryAll = (...pins: string[]) =>
      pins.flatMap((pin) => accounts.map((name) => enter(name, pin).then(() => tested++)))
    const before = tryAll('1', '2')
    await Promise.race(before)
    const entered = enter('cleo', 'c')
    const set = workFor(['school', 'authors/teacher'], () => hashPassword({ password: 'new' }))
    const after = tryAll('3', '4')
    await set
    expect(tested).toBeLessThan(10)
    expect(await entered).toBe(stored)
    // Logins at one address take turns by account: Cleo waits for about one round of the 20
    // pupils, not for all their pins.
    expect(tested).toBeLessThan(30)
    await Promise.all([...before, ...after])
  })
})

test('a password that was set or given since the start is tested in no time', async () => {
  const began = process.cpuUsage()
  for (let n = 0; n < 20; n++) expect(await signIn('a', 'class')).toBe('in')
  for (let n = 0; n < 20; n++) expect(await signIn(`${n}`, 'class')).toBe('submitted_password_is_wrong')
  // In microseconds: half a second for 40 attempts, with the work of all threads of the process
  // included.
  expect(process.cpuUsage(began).user).toBeLessThan(500_000)
})
