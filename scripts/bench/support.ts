/*
 * Builds the school that the benchmarks run on and times two works against each other. The content
 * is written through the server's own store functions, called in this process, so it has the form
 * that a server started later on the folder expects. That makes the global runtime settings a
 * shared state: they are filled in before the first folder is created. The caller owns the
 * returned temporary folder and has to remove it.
 */
import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import sharp from 'sharp'
import { dev } from '../../server/log/dev-log.ts'
import { runtime } from '../../server/runtime.ts'
import { createFolder } from '../../server/store/folder.ts'
import { addFileToFolder } from '../../server/store/file.ts'

/** The usual time in milliseconds of two works. They take turns, so that a busy moment of the machine hits both. */
export async function compare(work: () => Promise<unknown>, against: () => Promise<unknown>, times = 15) {
  const took: number[] = []
  const other: number[] = []
  // One round more than asked is run, and round 0 is not counted, so that first-time costs stay
  // out of both figures.
  for (let n = 0; n <= times; n++) {
    for (const [run, all] of [
      [work, took],
      [against, other],
    ] as const) {
      const start = performance.now()
      await run()
      if (n > 0) all.push(performance.now() - start)
    }
  }
  // The median, so a few slow runs do not shift it: of 15 times it is the eighth, of 5 the third.
  const middle = (all: number[]) => all.sort((a, b) => a - b)[times >> 1]!
  return { took: middle(took), other: middle(other) }
}

/**
 * Both paths hold only as long as the slugs requested below match them: "project 0" has to become
 * the folder project-0.
 */
export const projects = 'spaces/school/projects'
export const full_project = `${projects}/project-0`

/** A school's content: 500 projects, one of them with 300 photos. Anybody may do anything. */
export async function makeSchool(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-bench-'))
  const settings = new URL('../../settings_base.json', import.meta.url)
  runtime.settings = JSON.parse(await readFile(settings, 'utf8'))
  runtime.pathToUserContent = path.join(folder, 'content')
  await mkdir(runtime.pathToUserContent)
  await writeFile(
    path.join(runtime.pathToUserContent, 'meta.txt'),
    'tresk_version = "10"\n"$admins" = "everyone"\n',
  )
  dev.log = () => {}

  await createFolder({ path_to_type: 'spaces', data: { title: 'School', requested_slug: 'school' } })
  const description = 'The class built a machine that sorts the leaves of the school yard. '.repeat(8)
  const rights = {
    $admins: ['authors/ana'],
    $contributors: 'everyone',
    $authors: ['authors/ana', 'authors/leo'],
  }
  for (let n = 0; n < 500; n++) {
    const data = { description, keywords: ['wood', 'robot', 'nature'], $status: 'public', ...rights }
    await createFolder({ path_to_type: projects, data: { ...data, requested_slug: `project ${n}` } })
  }
  // The picture lies beside the content folder, not in it. It has to survive the loop, which adds
  // it 300 times, and the class benchmark reads it again for its uploads.
  const photo = path.join(folder, 'photo.jpg')
  await sharp({ create: { width: 640, height: 480, channels: 3, background: '#a33' } }).toFile(photo)
  for (let n = 0; n < 300; n++) {
    const additional_meta = {
      caption: `Photo ${n} of our machine`,
      keywords: ['wood'],
      $authors: ['authors/ana'],
    }
    const photos = { desired_filename: 'photo', path_to_folder: full_project, additional_meta }
    await addFileToFolder({ ...photos, full_path_to_file: photo })
  }
  return folder
}
