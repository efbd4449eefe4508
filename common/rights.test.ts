/*
 * Puts a standing to five questions about a folder and compares the names of those answered with
 * yes, such as `open see`, with the exact expected words, so a right too many fails like a right
 * too few. The cases begin with a single folder, go on to folders inside others, where the line
 * runs from the inside out, and end with policies and sign-up.
 */
import { describe, expect, it } from 'vitest'
import type { RightsFields } from './records.ts'
import {
  canAdmin,
  canContribute,
  canOpen,
  canSee,
  isInstanceAdmin,
  whyCreate,
  type Standing,
} from './rights.ts'

const ana = 'authors/ana'
const publication = 'spaces/s/projects/p/publications/x'

/** Everything that somebody may do in a folder, as one word a right. */
function rights(asked: {
  instance?: object
  line?: RightsFields[]
  person?: string
  policy?: 'everyone' | 'logged-in'
}) {
  // What is asked replaces a default as a whole: a given `line` leaves nothing of the public
  // space.
  const standing = { instance: {}, line: [{ $path: 'spaces/s' }], ...asked }
  const canCreate = (standing: Standing) => whyCreate(standing) !== false
  // The words come out in the order of these keys, and `all`, `changes` and `reads` are written in
  // that same order.
  return Object.entries({ canAdmin, canContribute, canCreate, canOpen, canSee })
    .filter(([, may]) => may(standing))
    .map(([name]) => name.slice(3).toLowerCase())
    .join(' ')
}

const all = 'admin contribute create open see'
const changes = 'contribute create open see'
const reads = 'open see'

describe('rights', () => {
  // People are compared as whole strings, so `authors/ana/` is not `authors/ana`. A bare text
  // would pass `includes` by itself, which is why only an array counts as a list.
  it.each([
    ['a stranger reads what is not private', {}, reads],
    ['a private folder is closed', { line: [{ $status: 'private' }] }, ''],
    ['an invisible folder opens by its address', { line: [{ $status: 'invisible' }] }, 'open'],
    ['everyone may administer an open folder', { line: [{ $admins: 'everyone' as const }] }, all],
    ['everyone may contribute', { line: [{ $contributors: 'everyone' as const }] }, changes],
    [
      'an open instance opens all',
      { instance: { $admins: 'everyone' }, line: [{ $status: 'private' }] },
      all,
    ],
    ['a contributor', { line: [{ $contributors: [ana] }], person: ana }, changes],
    ['a folder administrator', { line: [{ $admins: [ana] }], person: ana }, all],
    ['an instance administrator', { instance: { $admins: [ana] }, person: ana }, all],
    ['the path must be the same', { line: [{ $admins: [`${ana}/`] }], person: ana }, reads],
    ['text is no list', { line: [{ $admins: ana as never }], person: ana }, reads],
    ['an account changes itself', { line: [{ $path: ana, $status: 'private' }], person: ana }, all],
  ])('%s', (_what, asked, expected) => expect(rights(asked)).toBe(expected))

  it('reaches administrators down, contributors only through parent_contributors', () => {
    const project = { $path: 'spaces/s/projects/p', $contributors: [ana] }
    const inProject = (above: RightsFields, $admins?: RightsFields['$admins']) =>
      rights({ line: [{ $path: publication, $admins }, above, { $path: 'spaces/s' }], person: ana })
    expect(inProject({ ...project, $admins: [ana] })).toBe(all)
    // Without `parent_contributors` the publication asks who administers the project, and
    // contributing there is not enough.
    expect(inProject(project)).toBe(reads)
    expect(inProject(project, 'parent_contributors')).toBe(all)
    expect(inProject({ $path: project.$path }, 'parent_contributors')).toBe(reads)
  })

  it('ends in a publication with the right to open its private project', () => {
    const inProject = (project: RightsFields, publication_rights: RightsFields) =>
      rights({
        line: [{ $path: publication, ...publication_rights }, project, { $path: 'spaces/s' }],
        person: ana,
      })
    // The line has three folders and Ana can't open the middle one, so being named in the
    // publication gives her nothing. It still opens, as publications don't ask what is around
    // them.
    expect(inProject({ $status: 'private' }, { $admins: [ana] })).toBe('open see')
    expect(inProject({ $status: 'private' }, { $contributors: 'everyone' })).toBe('open see')
    expect(inProject({ $status: 'private', $contributors: [ana] }, { $admins: [ana] })).toBe(all)
    expect(inProject({}, { $admins: [ana] })).toBe(all)
  })

  it('closes what a private space holds to those who work neither there nor in it, except publications', () => {
    const inSpace = (space: RightsFields, ...line: RightsFields[]) =>
      rights({ line: [...line, { $status: 'private', ...space }], person: ana })
    const project = { $path: 'spaces/s/projects/p' }
    expect(inSpace({}, project)).toBe('see')
    expect(inSpace({ $contributors: [ana] }, project)).toBe(reads)
    // With only two folders in the line nobody is shut out, so being named in the project is
    // enough although its space stays closed.
    expect(inSpace({}, { ...project, $contributors: [ana] })).toBe(changes)
    // `everyone` reaches only those who can open the space, and Ana can't.
    expect(inSpace({}, { ...project, $admins: 'everyone', $contributors: 'everyone' })).toBe('see')
    expect(inSpace({ $contributors: [ana] }, { ...project, $admins: 'everyone' })).toBe(all)
    expect(inSpace({ $contributors: 'everyone' }, { ...project, $admins: 'everyone' })).toBe(all)
    // A make asks whether its project opens, which in turn asks the private space; the publication
    // below skips that question.
    expect(inSpace({}, { $path: `${project.$path}/makes/m` }, project)).toBe('see')
    expect(inSpace({}, { $path: publication }, project)).toBe(reads)
  })

  it('gives a first-level folder of parent_contributors to instance admins alone, unless the instance is open', () => {
    const line: RightsFields[] = [{ $path: 'spaces/s', $admins: 'parent_contributors' }]
    expect(rights({ line, instance: { $admins: [ana] }, person: ana })).toBe(all)
    // Above a first-level folder the line is empty, so there are no parent contributors for Ben to
    // be among.
    expect(rights({ line, instance: { $admins: [ana] }, person: 'authors/ben' })).toBe(reads)
    expect(rights({ line, instance: { $admins: 'everyone' } })).toBe(all)
  })

  it('lets the policy of a type decide who creates, never who changes', () => {
    const root = [{ $path: '.' }]
    expect(rights({ line: root, policy: 'everyone' })).toBe('create open see')
    expect(rights({ line: root, policy: 'logged-in' })).toBe(reads)
    expect(rights({ line: root, policy: 'logged-in', person: ana })).toBe('create open see')
    const someoneElse = [{ $path: 'authors/ben', $status: 'private' }]
    // The policy opens even a private folder, but lists still hide it, because `canSee` asks only
    // for the status and the right to contribute.
    expect(rights({ line: someoneElse, policy: 'everyone' })).toBe('create open')
  })

  it('asks for a login in chats, also where everyone contributes', () => {
    const line: RightsFields[] = [{ $path: 'chats/c', $contributors: 'everyone' }]
    expect(rights({ line, policy: 'logged-in' })).toBe(reads)
    expect(rights({ line, policy: 'logged-in', person: ana })).toBe(changes)
    const open: RightsFields[] = [{ $path: 'chats/c', $status: 'private', $admins: 'everyone' }]
    // Without a login `everyone` includes nobody here, and the private status then takes away
    // opening and seeing, too.
    expect(rights({ line: open, policy: 'logged-in' })).toBe('')
    expect(rights({ line: open, policy: 'logged-in', person: ana })).toBe(all)
  })

  it('can ask everybody to sign up first, which stays possible', () => {
    const instance = { $admins: 'everyone' as const, require_signup_to_contribute: true }
    expect(rights({ instance })).toBe(reads)
    expect(isInstanceAdmin({ instance })).toBe(false)
    // `whyCreate` answers from the policy before anything asks for a sign-up; otherwise nobody
    // could make the first account.
    expect(rights({ instance, policy: 'everyone' })).toBe('create open see')
    expect(rights({ instance, person: ana })).toBe(all)
  })
})
