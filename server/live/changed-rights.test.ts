/*
 * Tests `mayEndRights`, which tells whether a change to a folder's meta could take a right from
 * somebody. Folder metas come from the map `stored` instead of the disk, so a test changes rights
 * by setting an entry. The first test goes through chosen changes one by one; the second makes
 * random ones and compares what each person may do before and after.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { ROOT } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { may, mayOpen } from '../rights/allow.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { mayEndRights } from './changed-rights.ts'

const stored = vi.hoisted(() => new Map<ContentPath, Fields>())
// The map must be hoisted with `vi.hoisted`, because `vi.mock` is moved above the imports and its
// factory uses the map.
vi.mock('../store/folders/read.ts', () => ({ readFolderMeta: async (path: ContentPath) => stored.get(path) }))

const [space, project, publication] = [
  'spaces/s',
  'spaces/s/projects/p',
  'spaces/s/projects/p/publications/q',
]
const [ana, ben, cyd] = ['authors/ana', 'authors/ben', 'authors/cyd']

let cleanUp: () => Promise<void>
beforeAll(async () => {
  cleanUp = await makeTestContent()
})
// Both tests write into the shared map, so all four folders start empty each time.
beforeEach(() => {
  for (const path of [ROOT, space, project, publication]) stored.set(path, {})
})
afterAll(() => cleanUp())

it.each<[string, Fields, boolean]>([
  ['a new title', { title: 'Hens' }, false],
  ['somebody more', { $contributors: [ana, ben, cyd], $admins: 'everyone' }, false],
  ['everyone', { $contributors: 'everyone' }, false],
  ['some in the place of everyone', { $admins: [ana] }, true],
  ['one in the place of another', { $contributors: [ana, cyd] }, true],
  ['nobody', { $contributors: null }, true],
  ['a place in no list', { $status: 'invisible' }, false],
  ['a closed door', { $status: 'private' }, true],
  ['no password', { general_password: '', require_signup_to_contribute: false }, false],
  ['the same password', { general_password: 'cows' }, false],
  ['a password', { general_password: 'everyone' }, true],
])('%s may end rights, or not', async (_what, fields, may_end) => {
  // The rows are measured against this state. Adding cyd keeps ana and ben and ends nothing, while
  // ana and cyd in their place would shut out ben.
  stored.set(space, { $contributors: [ana, ben], $admins: 'everyone', general_password: 'cows' })
  expect(await mayEndRights(space, fields)).toBe(may_end)
})

/** By chance, but the same in each run. */
let chance = 1
function oneOf<Value>(values: Value[]): Value {
  // The product stays below 2 to the power of 53, so it is exact. Starting from 1 with a prime
  // modulus, `chance` never becomes 0, where it would stick.
  chance = (chance * 48271) % 2147483647
  return values[chance % values.length]!
}
const people = () => oneOf([null, 'everyone', 'parent_contributors', [], [ana], [ben], [ana, ben]])
const rights = () => ({ $admins: people(), $contributors: people(), $status: oneOf(['public', 'private']) })

/** What each may do anywhere. */
async function allRights(): Promise<string[]> {
  const held: string[] = []
  for (const path_to_folder of [ROOT, space, project, publication])
    for (const person of [undefined, ana, ben, cyd]) {
      const where = { path_to_folder, person }
      // The three questions start together and are awaited below, before the next person's turn,
      // so `stored` must not change until this function has ended.
      const rights = {
        open: mayOpen(where),
        contribute: may('contribute', where),
        admin: may('admin', where),
      }
      for (const [right, has] of Object.entries(rights))
        if (await has) held.push(`${person} ${right} ${path_to_folder}`)
    }
  return held
}

it('nobody loses a right by a change that is said to end none', async () => {
  const lost: object[] = []
  let ends_none = 0
  for (let trial = 0; trial < 3000; trial++) {
    stored.set(ROOT, { ...rights(), require_signup_to_contribute: oneOf([true, false]) })
    for (const path of [space, project, publication]) stored.set(path, rights())
    const changed = oneOf([ROOT, space, project, publication])
    // Drops one of the three fields by chance, so that the change leaves it as stored, like a
    // patch that names only some fields.
    const { [oneOf(['$admins', '$contributors', '$status'])]: _kept, ...fields }: Fields = rights()
    if (changed === ROOT) fields.require_signup_to_contribute = oneOf([true, false])
    // A needless "may end" is accepted and skipped; only a wrong "ends none" counts as a failure.
    if (await mayEndRights(changed, fields)) continue
    ends_none++
    const before = await allRights()
    // A shallow copy is enough for the report, since entries are replaced and not altered.
    const former = Object.fromEntries(stored)
    stored.set(changed, { ...stored.get(changed), ...fields })
    const after = new Set(await allRights())
    const gone = before.filter((right) => !after.has(right))
    if (gone.length) lost.push({ gone, changed, fields, former })
  }
  expect(lost).toEqual([])
  // Without this, a `mayEndRights` that answers true each time would skip all 3000 trials and pass
  // with nothing compared.
  expect(ends_none).toBeGreaterThan(500)
})
