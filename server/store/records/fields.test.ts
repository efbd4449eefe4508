/*
 * Checks what happens to a record's fields before they are stored: a write keeps only what fits
 * its declarations, siblings keep unique values apart, and names and passwords get their stored
 * forms. The functions are called directly with small records, and several tests share one schema.
 * The log is shared as well, so tests that silence or switch it undo that at their end.
 */
import { expect, test, vi } from 'vitest'
import { dev } from '../../log/dev-log.ts'
import { workFor } from '../disk/queues.ts'
import { bearable, checkFieldUniqueness, protectPassword, validateMeta } from './fields.ts'
import { firstFree, numberedFile, slug } from './names.ts'
import { checkPassword, hashPassword } from './passwords.ts'

/**
 * Only `name` is required and unique. The order counts: kept fields come out in it, followed by
 * the system fields.
 */
const fields = {
  name: { type: 'string', required: true, unique: true },
  level: { type: 'string' },
  size: { type: 'number' },
  tags: { type: 'array' },
  open: { type: 'boolean' },
} as const

test('a write keeps the declared fields of the right type', () => {
  const logged = vi.spyOn(dev, 'error').mockImplementation(() => {})
  const new_meta = {
    $credits: 'me',
    $date_created: 1,
    tags: 'no',
    open: true,
    size: '3',
    level: ['a'],
    name: 'n',
    unknown: 1,
    requested_slug: 'x',
  }
  // Entries are compared because `toEqual` on records would ignore the order of their keys. `tags`
  // and `size` have the wrong type but aren't required, so they go without an error, while a text
  // field such as `level` may hold a list.
  expect(Object.entries(validateMeta({ fields, new_meta }))).toEqual([
    ['name', 'n'],
    ['level', ['a']],
    ['open', true],
    ['$credits', 'me'],
  ])
  expect(logged.mock.calls).toEqual([['Field "unknown" is not defined in schema']])
  logged.mockClear()
  validateMeta({ new_meta: Object.fromEntries(Array.from({ length: 1000 }, (_, n) => [`unknown ${n}`, 1])) })
  expect(logged.mock.calls.length).toBeLessThan(100)
  logged.mockRestore()

  expect(() => validateMeta({ fields, new_meta: { size: 1 } })).toThrow('Required field name is missing')
  // In an update null takes `size` away, but is passed over for the required `name`; `yes` is no
  // boolean.
  const removal = { name: null, size: null, open: 'yes' }
  expect(validateMeta({ fields, new_meta: removal, context: 'update' })).toEqual({ size: null })
})

test('whoever develops learns from the answer which field the schema lacks', () => {
  // An unknown field throws only in an update with livereload on; otherwise it is just logged.
  dev.init({ debug: false, verbose: false, livereload: true })
  expect(() => validateMeta({ new_meta: { unknown: 1 }, context: 'update' })).toThrow('Add unknown to')
  dev.init({ debug: false, verbose: false, livereload: false })
})

test('names are texts, and no text is a record', () => {
  const kept = (new_meta: object) =>
    Object.keys(validateMeta({ fields, new_meta: { name: 'n', ...new_meta } }))
  expect(() => validateMeta({ fields, new_meta: { name: { toString: 1 } } })).toThrow('name is missing')
  expect(kept({ level: { a: 1 }, $credits: [{ a: 1 }] })).toEqual(['name'])
  expect(kept({ $admins: [null], $authors: ['authors/a'], $contributors: 'everyone' })).toEqual([
    'name',
    '$contributors',
    '$authors',
  ])
  expect(kept({ level: ['a', 'b'], $credits: true })).toEqual(['name', 'level', '$credits'])
  // The limit counts bytes: `ü` takes two, so 501 of them make 1002.
  expect(() => validateMeta({ fields, new_meta: { name: 'ü'.repeat(501) } })).toThrow('may hold 1000 bytes')
  // In names a number becomes its text, and a record or list an empty one. `level` is undeclared
  // here, so its list stays.
  const older = { title: { a: 1 }, name: 2024, section_title: ['a'], level: ['a'], $media_filename: 'a.jpg' }
  expect(bearable(older)).toEqual({ ...older, title: '', name: '2024', section_title: '' })
  // pages fail at a word in the place of a list
  const by_hand = {
    level: 'a',
    tags: 'sea',
    $processing: 5,
    $list_of_remixes: '',
    $authors: [{ a: 1 }],
    $admins: 'everyone',
  }
  // What can't become a list of one word turns undefined, which `toEqual` takes for absent.
  expect(bearable(by_hand, fields)).toEqual({ level: 'a', tags: ['sea'], $admins: 'everyone' })
})

test('siblings keep their unique values', () => {
  const siblings_folders = [{ name: 'Atelier' }, { name: 'Atelier-1' }, { name: '' }]
  const check = (name: string, handle_duplicates?: 'correct') =>
    checkFieldUniqueness({ fields, meta: { name }, siblings_folders, handle_duplicates }).name
  expect(() => check('Atelier')).toThrow(
    expect.objectContaining({ code: 'unique_field_taken', err_infos: 'name' }),
  )
  expect(check('Atelier', 'correct')).toBe('Atelier-2')
  // Letter case tells values apart here, and an empty one is never compared.
  expect([check('atelier'), check('')]).toEqual(['atelier', ''])
})

test('one more of thousands with the same title is soon named', () => {
  // `a` and `a-1` to `a-9999` are taken, so ten thousand names are tried in vain.
  const siblings_folders = Array.from({ length: 10_000 }, (_, n) => ({ name: n ? `a-${n}` : 'a' }))
  const { user: before } = process.threadCpuUsage()
  const named = checkFieldUniqueness({
    fields,
    meta: { name: 'a' },
    siblings_folders,
    handle_duplicates: 'correct',
  })
  expect(named).toEqual({ name: 'a-10000' })
  // Microseconds of this thread's own work, so waiting for a busy machine doesn't count.
  expect(process.threadCpuUsage().user - before).toBeLessThan(1_000_000)
})

test('names', () => {
  expect(['Éléphant & co.', '', '日本', '_a.b/c', 'Nul', 'x'.repeat(300)].map(slug)).toEqual([
    'elephant-and-co',
    'untitled',
    'untitled',
    'a-b-c',
    'nul-1',
    'x'.repeat(100),
  ])
  const taken = ['a.jpg.meta.txt', 'a-1.jpg.meta.txt']
  expect(firstFree('a.jpg.meta.txt', (name) => taken.includes(name), numberedFile)).toBe('a-2.jpg.meta.txt')
  expect(numberedFile('readme', 1)).toBe('readme-1')
})

test('passwords are kept as salted keys', async () => {
  const stored = await hashPassword({ password: 'sésame' })
  expect(stored).toMatch(/^[0-9a-f]{128}\.[0-9a-f]{64}$/)
  const matches = (submitted_password: string, stored_password_with_salt = stored) =>
    checkPassword({ submitted_password, stored_password_with_salt })
  // `hashPassword` kept a mark when it made the salt, so these two tests derive no key.
  expect(await matches('sésame')).toBe(true)
  expect(await matches('sesame')).toBe(false)
  expect(await matches('x', 'x')).toBe(false)

  const protectedAs = async ($password: unknown) => (await protectPassword({ $password })).$password
  expect(await protectedAs('_active')).toBeUndefined()
  expect(await protectedAs(1234)).toBeUndefined()
  expect(await protectedAs('')).toBe('')
  // 128 hex digits of the key, a dot and 64 of the salt.
  expect(await protectedAs('a')).toHaveLength(193)
})

test('whoever sets many passwords holds up nobody else', async () => {
  let done = 0
  const set = ($password: string, line: string) => workFor([line], () => protectPassword({ $password }))
  // Forty are asked for before the single one of the other line. Taken in order of arrival, nearly
  // all would be done before it.
  const many = Array.from({ length: 40 }, () => set('a', 'mallory').then(() => done++))
  await set('b', 'mia')
  expect(done).toBeLessThan(20)
  await Promise.all(many)
})
