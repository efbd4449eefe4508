import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createFolder, noteAccounts } from '../folder.ts'
import { getPathToUserContent } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'

/** As network drives name a folder of their own, which also fails whoever lists all around it at once. */
const closed = '@eaDir'
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>()
  const readdir = async (place: string, options?: { recursive?: boolean }) => {
    const inside = options?.recursive ? await fs.readdir(place, { recursive: true }) : []
    if ([place, ...inside].some((name) => path.basename(name) === closed))
      throw Object.assign(new Error('Closed'), { code: 'EACCES' })
    return fs.readdir(place, options)
  }
  return { ...fs, default: { ...fs, readdir }, readdir }
})

useTestContent()

test('nobody takes the name of somebody who left, though a folder of the system lies among the projects', async () => {
  const project = getPathToUserContent('spaces/s/projects/p')
  await mkdir(path.join(project, closed), { recursive: true })
  await writeFile(path.join(project, 'meta.txt'), '"$admins" = [ "authors/marie" ]')
  await noteAccounts()
  const data = { name: 'marie', requested_slug: 'marie' }
  expect(await createFolder({ path_to_type: 'authors', data })).toBe('marie-1')
})
