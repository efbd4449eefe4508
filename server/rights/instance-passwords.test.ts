/*
 * Checks that wrong guesses at the instance's passwords stop at 50, while whoever has given the
 * right one goes on. Tests spend an allowance of guesses, mostly with `guessWith`, and then ask
 * who still gets in. Tokens stand for accounts, session IDs for browsers and `from` for the
 * address: these decide whose guesses count together.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createFolder, updateFolder } from '../store/folder.ts'
import { useTestContent } from '../store/testing/setup.ts'
import type { Credentials } from './credentials.ts'
import { demandInstancePassword, demandSignupPassword } from './instance-passwords.ts'
import { createAndStoreToken, init as start, updateTokensFile } from './tokens.ts'

useTestContent(async () => {
  await start()
  await setPassword('4711')
})
// what is still to be written would find no folder any more
afterEach(() => updateTokensFile())

const setPassword = (general_password: string) =>
  updateFolder({ path_to_folder: '.', data: { general_password } })
const logIn = (name: string) => {
  const token_path = `authors/${name}`
  return { token: createAndStoreToken({ path_to_folder: token_path }), token_path }
}
const give = (general_password: string, credentials: Partial<Credentials> = {}) =>
  demandInstancePassword({ header: 'read', from: 'here', general_password, ...credentials }).then(
    () => 'in',
    ({ code }) => code as string,
  )

/**
 * The pins run from 0 to 3999, so 4711 is not among them, and what is counted are wrong guesses
 * that weren't turned away. With 200 accounts, each sends 20.
 */
async function guessWith(accounts: Partial<Credentials>[]) {
  const pins = Array.from({ length: 4000 }, (_, pin) => `${pin}`)
  const codes = await Promise.all(pins.map((pin, n) => give(pin, accounts[n % accounts.length])))
  return codes.filter((code) => code !== 'too_many_guesses').length
}

test('many accounts guess no more than one, and nobody who knows the password notices', async () => {
  await createFolder({ path_to_type: 'authors', data: { name: 'Ana', requested_slug: 'ana' } })
  const ana = logIn('ana')
  const visitor = { sessionID: 'a tablet' }
  const prepared = Array.from({ length: 200 }, (_, n) => logIn(`n${n}`))
  for (const person of [ana, visitor]) expect(await give('4711', person)).toBe('in')
  // Accounts that haven't given the password share `place for people`: 4000 guesses get 50
  // answers, not 50 for each account.
  expect(await guessWith(prepared)).toBe(50)
  expect(await give('4711', prepared[0])).toBe('too_many_guesses')
  for (const person of [ana, visitor]) expect(await give('4711', person)).toBe('in')

  await updateTokensFile()
  await start()
  expect(await give('4711', ana)).toBe('in')
  // This wrong one takes the first of Ana's own 50, which leaves 49 for the thief.
  expect(await give('4712', ana)).toBe('submitted_general_password_is_wrong')

  // a thief has their login
  expect(await guessWith([ana])).toBe(49)
  expect(await give('4711', { ...ana, from: 'elsewhere' })).toBe('in')

  // who knew the former one guesses like everybody
  await setPassword('1999')
  // Her token was noted for 4711, so `hasGiven` is false and she counts among the people at this
  // address, whose 50 are spent.
  expect(await give('1999', ana)).toBe('too_many_guesses')
})

test('a new password lets in who is logged in, while visitors go on guessing', async () => {
  expect(await guessWith([{ from: 'there' }])).toBe(50)
  await setPassword('1999')
  expect(await give('1999', { from: 'there' })).toBe('too_many_guesses')
  // Ben counts under `place for people`, not under the visitors' `place`, so their guesses cost
  // him nothing.
  expect(await give('1999', { ...logIn('ben'), from: 'there' })).toBe('in')
})

test('made-up browsers neither drive out known ones nor let them guess anew', async () => {
  const [tablet, stolen] = ['a tablet', 'a stolen one'].map((sessionID) => ({ from: 'class', sessionID }))
  for (const browser of [tablet, stolen]) expect(await give('4711', browser)).toBe('in')
  // a busy machine takes longer than the pause
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  expect(await guessWith([stolen!])).toBe(50)
  // All of these give the right password, as a known browser does, and the two from before must
  // outlast them.
  for (let n = 0; n < 21_000; n++) await give('4711', { from: 'class', sessionID: `${n}` })
  expect(await give('4712', stolen)).toBe('too_many_guesses')
  expect(await guessWith([{ from: 'class' }])).toBe(50)
  expect(await give('4711', tablet)).toBe('in')
  clock.mockRestore()
})

test('whoever has given the password for new accounts goes on while others guess it', async () => {
  await updateFolder({ path_to_folder: '.', data: { signup_password: 'sesame' } })
  const sign = (password: string, sessionID: string) =>
    demandSignupPassword(password, { from: 'school', sessionID }).then(
      () => 'in',
      ({ code }) => code as string,
    )
  expect(await sign('sesame', 'a tablet')).toBe('in')
  await Promise.all(Array.from({ length: 60 }, (_, pin) => sign(`${pin}`, `${pin}`)))
  // 60 browsers with one guess each have spent the 50 of the address, so even the right password
  // fails from a new one.
  expect(await sign('sesame', 'another one')).toBe('too_many_guesses')
  expect(await sign('sesame', 'a tablet')).toBe('in')
})
