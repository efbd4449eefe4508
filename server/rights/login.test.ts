import { expect, test, vi } from 'vitest'
import { createFolder, updateFolder } from '../store/folder.ts'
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
  expect(await signIn('')).toBe('no_password_for_folder')
})

test('whoever guesses soon gets no further, and keeps nobody else out', async () => {
  const now = performance.now()
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now)
  const guesses = await Promise.all(Array.from({ length: 300 }, (_, pin) => signIn(`${pin}`, 'here')))
  expect(guesses.filter((code) => code === 'submitted_password_is_wrong')).toHaveLength(50)
  expect(guesses.filter((code) => code === 'too_many_guesses')).toHaveLength(250)
  expect(await signIn('a', 'here')).toBe('too_many_guesses')
  expect(await signIn('a', 'elsewhere')).toBe('in')

  clock.mockReturnValue(now + 5001)
  expect(await signIn('a', 'here')).toBe('in')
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
  expect(await signIn('b', 'wifi', 'her tablet')).toBe('too_many_guesses')
  await updateFolder({ path_to_folder, data: { $password: 'a' } })
})

test('the same wrong password counts once, until it is the right one', async () => {
  for (let n = 0; n < 200; n++) expect(await signIn('old', 'class')).toBe('submitted_password_is_wrong')
  expect(await signIn('a', 'class')).toBe('in')
  await updateFolder({ path_to_folder, data: { $password: 'old' } })
  expect(await signIn('old', 'class')).toBe('in')
})

test('two classes with one account get in at eight o’clock', async () => {
  const all = await Promise.all(Array.from({ length: 60 }, () => signIn('a', 'school')))
  expect(new Set(all)).toEqual(new Set(['in']))
})

test('whoever tries a hundred passwords at once holds up nobody beside them', async () => {
  const data = { name: 'Ben', requested_slug: 'ben', $password: 'b' }
  await createFolder({ path_to_type: 'authors', data })
  let answered = 0
  const all = Array.from({ length: 100 }, (_, pin) => signIn(`${pin}`, 'beside').then(() => answered++))
  await login({ path_to_folder: 'authors/ben', submitted_password: 'b', from: 'beside' })
  // the others of the hundred were refused at once
  expect(answered).toBeLessThan(60)
  await Promise.all(all)
})

test('whoever tries the accounts of a whole school keeps nobody waiting, nor does who logs in to them on and on', async () => {
  const accounts = Array.from({ length: 40 }, (_, n) => `pupil${n}`)
  for (const name of [...accounts, 'cleo'])
    await createFolder({ path_to_type: 'authors', data: { name, requested_slug: name, $password: 'c' } })
  const enter = (name: string, submitted_password: string) =>
    login({ path_to_folder: `authors/${name}`, submitted_password, from: 'school' }).catch(() => {})
  let tested = 0
  const tries = accounts.flatMap((name) =>
    ['1', '2', '3'].map((pin) => enter(name, pin).then(() => tested++)),
  )
  await enter('cleo', 'c')
  expect(tested).toBeLessThan(20)
  await Promise.all(tries)

  // they cost nothing any more, whatever is sent
  await Promise.all(accounts.map((name) => enter(name, 'c')))
  const began = process.cpuUsage()
  await Promise.all(accounts.flatMap((name) => [enter(name, 'c'), enter(name, 'wrong')]))
  expect(process.cpuUsage(began).user).toBeLessThan(500_000)
})
