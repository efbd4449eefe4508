import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import express from 'express'
import { expect, test, vi } from 'vitest'
import { importFile } from '../../store/file.ts'
import { createFolder } from '../../store/folder.ts'
import { mediaMaker } from '../../store/media-maker.ts'
import { upload } from '../../store/testing/content.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { init as initRoutes } from '../routes.ts'

const space = 'spaces/s'

useTestContent(async () => {
  const data = { requested_slug: 's', $status: 'public' }
  await createFolder({ path_to_type: 'spaces', data })
  await importFile({ path_to_folder: space, req: upload('a.jpg', 'photo') })
})

test('a class without accounts opens its folders while some of it wait for slow pictures', async () => {
  vi.spyOn(mediaMaker, 'makeThumbForMedia').mockReturnValue(new Promise(() => {}))
  const app = express()
  initRoutes(app)
  const server = app.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const open = (path: string) => fetch(`http://localhost:${port}/_api2/${path}`)
  const slow = Promise.all(
    ['a.jpg.meta.txt', 'a.jpg.meta.txt', '_public', '_public'].map((name) => open(`${space}/${name}`)),
  )
  await pause(200)
  expect(await Promise.race([slow, open(space)])).toMatchObject({ status: 200 })
  expect((await slow).map(({ status }) => status)).toEqual([200, 200, 200, 200])
  server.close()
})
