/*
 * Checks how rights follow from the folder at hand, the folders above it in `api.store`, and who
 * is logged in. Each test starts with Ana logged in, only her record in the store and no instance
 * administrators.
 */
import { beforeEach, expect, it } from 'vitest'
import { api } from './api.ts'
import { app_infos } from './page/app-infos.ts'
import {
  canLoggedinContributeToFolder,
  canLoggedinEditFolder,
  canLoggedinSeeFolder,
  setDefaultContentAdmins,
} from './rights.ts'

const ana = 'authors/ana'
const space = { $path: 'spaces/s', $admins: [ana] }
const project = { $path: 'spaces/s/projects/p', $admins: ['authors/bo'], $contributors: [ana] }
const publication = { $path: `${project.$path}/publications/x`, $admins: 'parent_contributors' } as const

const rights = (folder: object) =>
  [canLoggedinSeeFolder, canLoggedinContributeToFolder, canLoggedinEditFolder].map((may) => may({ folder }))

beforeEach(() => {
  for (const path of Object.keys(api.store)) delete api.store[path]
  // Set on the existing object, because `rights.ts` keeps a reference to `instance_meta` from when
  // it loads.
  app_infos.instance_meta.$admins = []
  api.tokenpath.token_path = ana
  api.store[ana] = { $path: ana }
})

it('comes down from the folders that the client holds', () => {
  expect(rights(project)).toEqual([true, true, false])
  // The project isn't in the store yet, so nobody knows that Ana contributes to it.
  expect(rights(publication)).toEqual([true, false, false])
  api.store[project.$path] = project
  expect(rights(publication)).toEqual([true, true, true])
  // The space is found as an entry in the list of its type this time, and its administrator may
  // edit the project below.
  api.store.spaces = [space]
  expect(rights(project)).toEqual([true, true, true])
})

it('gives visitors what is open to everyone', () => {
  api.tokenpath.token_path = ''
  expect(rights({ ...project, $status: 'private' })).toEqual([false, false, false])
  expect(rights({ ...project, $contributors: 'everyone' })).toEqual([true, true, false])
  expect(setDefaultContentAdmins()).toBe('everyone')
})

it('warns administrators of the place who would leave their own list', () => {
  app_infos.instance_meta.$admins = [ana]
  // For the root, the `$admins` passed in override the saved ones, so the second list shuts Ana
  // out although she is still saved.
  const may = ($admins: string[]) => canLoggedinEditFolder({ folder: { $path: '.', $admins } })
  expect([may([ana]), may(['authors/bo'])]).toEqual([true, false])
})
