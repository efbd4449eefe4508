/*
 * Starts a writer in a process of its own, kills it in the middle of its work and then reads the
 * same content folder from this process. The writer reports by messages what it has saved, and
 * these reports are the least that must be found afterwards. Each round goes on with the folder as
 * the last one left it. The reading may begin only when the child has closed and the cache here is
 * reset, as this process didn't see the child's writes.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readdir } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import { isAside } from './disk/aside.ts'
import { getFile, getFiles, getFilesCount, importFile } from './file.ts'
import { createFolder, getFolder, lookAtFolders } from './folder.ts'
import { getPathToUserContent } from './paths.ts'
import { cache } from './records/memory.ts'
import { upload } from './testing/content.ts'
import { useTestContent } from './testing/setup.ts'

const path_to_type = 'spaces/s/projects'
const path_to_folder = `${path_to_type}/p`

useTestContent(async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's' } })
  await createFolder({ path_to_type, data: { requested_slug: 'p' } })
  await importFile({ path_to_folder, req: upload('text.md', '0\n') })
})

test('a server that is killed at work loses nothing that it had saved', async () => {
  for (let round = 0; round < Number(process.env.ROUNDS ?? 3); round++) {
    const saved = { description: 0, text: 0 }
    const added: string[] = []
    const server = fork(new URL('./testing/writer.ts', import.meta.url))
    // A message either names one added file, which is collected, or carries newer numbers, which
    // overwrite those in `saved`.
    server.on('message', (news: { added?: string }) =>
      news.added ? added.push(news.added) : Object.assign(saved, news),
    )
    server.send({ ...runtime })
    // Each kind of work must have been reported before the kill, or the comparisons below would
    // hold without proving anything.
    while (!saved.text || !saved.description || added.length < 3) await pause(5)
    // A random wait lets the kill fall on a different step of the work in each round.
    await pause(Math.random() * 300)
    server.kill('SIGKILL')
    expect(await once(server, 'close')).toEqual([null, 'SIGKILL'])
    cache.init() // as a new server begins

    // More than the reported number is fine: a save may have been finished while its message was
    // still on the way.
    expect(Number((await getFolder({ path_to_folder })).description)).toBeGreaterThanOrEqual(
      saved.description,
    )
    const text = await getFile({ path_to_meta: `${path_to_folder}/text.md.meta.txt` })
    // The lines of one version are all alike, so two different ones would mean a mixture of an old
    // and a new text.
    const lines = new Set(text.$content!.trim().split('\n'))
    expect(lines.size).toBe(1)
    expect(Number([...lines][0])).toBeGreaterThanOrEqual(saved.text)

    const files = await getFiles({ path_to_folder })
    expect(files).toHaveLength(await getFilesCount({ path_to_folder }))
    expect(files.map(({ $path }) => $path)).toEqual(expect.arrayContaining(added))
    const present = await readdir(getPathToUserContent(path_to_folder))
    // Files without a media file add nothing to the list; a name met twice would mean that two
    // entries share one media file.
    const medias = files.flatMap(({ $media_filename }) => $media_filename ?? [])
    expect(new Set(medias).size).toBe(medias.length)
    expect(present).toEqual(expect.arrayContaining(medias))

    // What is left are the folders that really lie on the disk, and the listing must show as many.
    const slugs = (await readdir(getPathToUserContent(path_to_type))).filter(
      (name) => name !== '_bin' && !isAside(name),
    )
    expect(await lookAtFolders(path_to_type)).toHaveLength(slugs.length)
  }
})
