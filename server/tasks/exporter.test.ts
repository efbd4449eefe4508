/*
 * Runs export tasks against a project made for the tests, with one picture and one short film that
 * the tests share. Many tests replace the transcoder's start or a recipe with a mock, to move a
 * folder or stop the server at an exact moment while a task is under way. Others change folders
 * between the making of a task and its start, since a task follows folders from its construction
 * on. The mocks are undone after each test, but the project and its files stay until the end, and
 * the last test leaves the exporter unable to work.
 */
import { readdir } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { TaskNotices } from '#common/notices.ts'
import type { Fields } from '#common/records.ts'
import { ffmpegTracker } from '../media/ffmpeg-tracker.ts'
import { film, photo, picture } from '../media/test-media.ts'
import { notices } from '../notices.ts'
import { runtime } from '../runtime.ts'
import { getFilesCount } from '../store/file.ts'
import { createFolder, moveFolder, removeFolder } from '../store/folder.ts'
import { Exporter, onExit } from './exporter.ts'
import { recipes } from './recipes.ts'
import { addMedia, make, makeTestProject, project, runTask } from './test-project.ts'

let clean: () => Promise<void>
let mask: string
let clip: string

beforeAll(async () => {
  clean = await makeTestProject()
  mask = await addMedia('mask.png', (path) => photo(path))
  clip = await addMedia('clip.mp4', (path) => film(path, ...picture('64x64', 60, 5)))
})
afterAll(() => clean())
afterEach(() => vi.restoreAllMocks())
/**
 * Taken before any test replaces it, so that a mock can still run the real transcoder. Looked up
 * inside the mock, it would be the mock itself, which would call itself without end.
 */
const startFilm = ffmpegTracker.createTrackedFfmpeg

test('a result is stored under the wished name, and its record told once', async () => {
  const copy = { recipe: 'optimize_media', base_media_path: mask }
  const { steps, file } = await runTask({
    ...{ ...copy, suggested_file_name: 'Été à deux' },
    additional_meta: { $origin: 'collect', $processing: ['optimized'], other: 1 },
  })
  expect(steps).toEqual([5, 10, 95])
  expect(file).toMatchObject({
    ...{ $path: `${project}/ete-a-deux.png.meta.txt`, $media_filename: 'ete-a-deux.png', $type: 'image' },
    ...{ $status: 'private', $origin: 'collect', $processing: ['optimized'] },
  })
  // Without a wished name the file is called after its recipe, and a name already taken gets a
  // number. A wish like '!?', of which no usable character is left, becomes 'untitled'.
  expect((await runTask(copy)).name).toBe('optimize_media.png')
  expect((await runTask(copy)).name).toBe('optimize_media-1.png')
  expect((await runTask({ ...copy, suggested_file_name: '!?' })).name).toBe('untitled.png')
})

test('whoever had it made can tell of it before it moves', async () => {
  const task = new Exporter({
    ...{ path_to_folder: make, folder_to_export_to: project },
    instructions: { recipe: 'optimize_media', base_media_path: mask },
  })
  const between = vi.fn()
  // The callback of setImmediate runs only once all pending promise callbacks are done. So start()
  // must settle without waiting for the disk or a timer after it has told the end, or the file
  // could move before its maker hears of it.
  notices.once('taskEnded', () => setImmediate(between))
  await task.start()
  expect(between).not.toHaveBeenCalled()
})

const trim = { recipe: 'trim_video', selection: { start: 0, end: 1 } }
const effect = { recipe: 'video_effects' }
const an_hour = { path: `/${project}/mask.png`, type: 'image', image_duration: 3600 }

// 'constructor' is there because every plain object inherits that name: only the check for an own
// property keeps it from passing as a recipe. Infinity becomes null when the task stores its
// instructions as JSON, and so it is refused as not a number. Seven pictures of 3600 seconds each
// make 25,200 seconds, which is too long for a film.
test.each([
  [{}, 'recipe_handling_missing'],
  [{ recipe: 'constructor' }, 'recipe_handling_missing'],
  [{ ...trim }, 'must name a media'],
  [{ ...trim, base_media_path: '/../../../etc/passwd' }, 'Not a content path'],
  [{ ...trim, base_media_path: '/tokens.json' }, 'Not a file name'],
  [{ ...trim, base_media_path: 'CLIP', selection: { start: 2, end: 1 } }, 'must end after its start'],
  [{ ...trim, base_media_path: 'CLIP', selection: { start: Infinity, end: 1 } }, 'must be a number'],
  [{ ...effect, base_media_path: 'CLIP', output_width: '64:64,drawtext=textfile=x' }, 'must be a number'],
  [{ ...effect, base_media_path: 'CLIP' }, 'effect type is not set correctly'],
  [
    {
      ...effect,
      base_media_path: 'CLIP',
      effect_type: 'colored_filter',
      effect_opts: { color_filter: '#000,x' },
    },
    'color is not set correctly',
  ],
  [{ recipe: 'optimize_media', base_media_path: `/${project}/a.gif` }, 'no_handler'],
  [{ recipe: 'video_assemblage' }, 'no-montage-in-instructions'],
  [{ recipe: 'stopmotion_animation', output_width: 8192, output_height: 8192 }, "can't be as large"],
  [{ recipe: 'video_assemblage', montage: Array(7).fill(an_hour) }, "can't last"],
])('%j fails with "%s" and leaves nothing behind', async (instructions, reason) => {
  const before = await getFilesCount({ path_to_folder: project })
  // The table above is built while the file loads, before beforeAll has set the clip's path, so
  // 'CLIP' holds its place until the test runs.
  const given = 'base_media_path' in instructions && instructions.base_media_path === 'CLIP'
  const { info } = await runTask({ ...instructions, ...(given && { base_media_path: clip }) })
  expect(info).toContain(reason)
  expect(await getFilesCount({ path_to_folder: project })).toBe(before)
  // The work folder is discarded before start() rejects, so it must be gone by now. Entries with a
  // dot in their name are not counted.
  expect((await readdir(runtime.pathToCache)).filter((name) => !name.includes('.'))).toEqual([])
})

test('films wait for their turn, and pictures pass them', async () => {
  const told: string[] = []
  const start = (name: string, instructions: Fields) => {
    const task = new Exporter({ path_to_folder: make, folder_to_export_to: project, instructions })
    // Every task tells its status through the same event, so each listener picks out its own. The
    // constructor has already told one status before this listens; therefore the bare name first
    // appears when the task reports progress, not when it is made.
    const hear = (_room: string, { task_id, is_waiting }: TaskNotices['taskStatus']) =>
      task_id === task.id && told.push(is_waiting ? `${name} waits` : name)
    notices.on('taskStatus', hear)
    return task.start().finally(() => {
      notices.off('taskStatus', hear)
      told.push(`${name} ends`)
    })
  }
  // Holds every film at the transcoder until the picture is finished. If the picture needed a
  // film's place, neither could go on and the test would time out.
  const picture_is_there = Promise.withResolvers<void>()
  vi.spyOn(ffmpegTracker, 'createTrackedFfmpeg').mockImplementation(async (film) => {
    await picture_is_there.promise
    return startFilm(film)
  })
  // Grows with the processors so that some films have to wait; a fraction in the length is
  // dropped, so 6 processors give 6 films and 8 give 7.
  const a_class = Array.from({ length: 5 + availableParallelism() / 4 }, (_, n) =>
    start(`film ${n}`, { ...trim, base_media_path: clip }),
  )
  await start('picture', { recipe: 'optimize_media', base_media_path: mask })
  picture_is_there.resolve()
  await Promise.all(a_class)

  const last = `film ${a_class.length - 1}`
  const [waits, works] = [told.indexOf(`${last} waits`), told.indexOf(last)]
  expect(waits).toBeGreaterThan(-1)
  // Between the last film's waiting and its first progress another film must have ended, which
  // shows that it got a place that had become free.
  expect(told.slice(waits, works).some((word) => /^film .* ends$/.test(word))).toBe(true)
})

test('whoever moves folders there and back without end keeps nobody else waiting', async () => {
  const lists = await Promise.all(
    ['here', 'there'].map(async (slug) => {
      await createFolder({ path_to_type: 'spaces', data: { requested_slug: slug } })
      return `spaces/${slug}/projects`
    }),
  )
  const end = 300
  let tries = 0
  // Each try moves the folder to the other list and then fails, so the exporter tries again at the
  // new place. The limit keeps the test finite even if nobody else ever gets a turn.
  vi.spyOn(recipes, 'webpage').mockImplementation(async ({ path_to_folder }) => {
    const elsewhere = lists.find((list) => !path_to_folder.startsWith(list))!
    if (tries++ < end) await moveFolder({ path_to_folder, path_to_destination_type: elsewhere })
    throw new Error('moved')
  })
  const restless = Array.from({ length: 4 }, async (_, n) => {
    await createFolder({ path_to_type: lists[0]!, data: { requested_slug: `p${n}` } })
    const path_to_folder = `${lists[0]}/p${n}`
    const instructions = { recipe: 'webpage' }
    return new Exporter({ path_to_folder, folder_to_export_to: project, instructions }).start()
  })
  // Attached right away, because these tasks are going to reject, and a rejection that nobody
  // handles yet would fail the run.
  const ends = Promise.allSettled(restless)
  await vi.waitFor(() => expect(tries).toBeGreaterThan(5))
  await runTask({ recipe: 'optimize_media', base_media_path: mask })
  // Fewer tries than the limit means that the picture was made while the folders were still being
  // moved, not after they had come to rest.
  expect(tries).toBeLessThan(end)
  // From here on the mock throws without moving anything, so the restless tasks can fail for good.
  tries = end
  await ends
})

test('a film whose project moves before all its parts were read is made at the new place', async () => {
  const path_to_folder = 'spaces/atelier/projects/trip'
  await createFolder({ path_to_type: 'spaces/atelier/projects', data: { requested_slug: 'trip' } })
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 'other' } })
  const path = await addMedia('walk.mp4', (to) => film(to, ...picture('64x64', 30, 1)), path_to_folder)
  const montage = [path, path].map((path) => ({ path, type: 'video' }))
  const instructions = { recipe: 'video_assemblage', montage, output_width: 64, output_height: 64 }
  const task = new Exporter({ path_to_folder, folder_to_export_to: path_to_folder, instructions })
  const path_to_destination_type = 'spaces/other/projects'
  // Only the first film is intercepted: its arguments still name the old place when the folder
  // moves. The next try resolves the paths anew and reaches the real transcoder.
  vi.spyOn(ffmpegTracker, 'createTrackedFfmpeg').mockImplementationOnce(async (film) => {
    await moveFolder({ path_to_folder, path_to_destination_type })
    return startFilm(film)
  })
  expect((await task.start()).$path).toBe(`${path_to_destination_type}/trip/video_assemblage.mp4.meta.txt`)
})

test('nothing is made of a folder that went to where whoever asked has no right, nor said of its place', async () => {
  const path_to_folder = 'spaces/atelier/projects/diary'
  await createFolder({ path_to_type: 'spaces/atelier/projects', data: { requested_slug: 'diary' } })
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 'closed' } })
  const task = new Exporter({
    ...{ path_to_folder, folder_to_export_to: project },
    instructions: { recipe: 'optimize_media', base_media_path: mask },
    // The refusal names the closed place on purpose. start() rejects with it as it is, but what
    // followers are told must hold only a code.
    async admit(path) {
      if (path.startsWith('spaces/closed/')) throw new Error(`not allowed in ${path}`)
    },
  })
  const told = vi.fn()
  notices.once('taskEnded', told)
  await moveFolder({ path_to_folder, path_to_destination_type: 'spaces/closed/projects' })
  await expect(task.start()).rejects.toThrow('not allowed')
  // The message comes after the event in the JSON, so nothing behind 'failed' may mention the
  // closed space.
  expect(JSON.stringify(told.mock.calls)).toMatch(/failed(?!.*closed)/)
})

test('nobody gets what was written in a folder after it was closed to them', async () => {
  let is_closed = false
  const task = new Exporter({
    ...{ path_to_folder: make, folder_to_export_to: project },
    instructions: { recipe: 'optimize_media', base_media_path: mask },
    async admit(path) {
      if (is_closed && path === make) throw new Error('not allowed')
    },
  })
  // The right ends with the first progress. The check before the recipe therefore passes, and the
  // one after it has to refuse the finished file.
  notices.on('taskStatus', (_room, { progress }) => (is_closed ||= progress > 0))
  await expect(task.start()).rejects.toThrow('not allowed')
})

test('no film shows what is in another project that went elsewhere', async () => {
  const path_to_folder = 'spaces/atelier/projects/secrets'
  await createFolder({ path_to_type: 'spaces/atelier/projects', data: { requested_slug: 'secrets' } })
  const path = await addMedia('walk.mp4', (to) => film(to, ...picture('64x64', 30, 1)), path_to_folder)
  const instructions = { ...trim, base_media_path: path }
  const task = new Exporter({ path_to_folder: project, folder_to_export_to: project, instructions })
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 'hidden' } })
  await moveFolder({ path_to_folder, path_to_destination_type: 'spaces/hidden/projects' })
  // The path is brought up to date only for medias within the task's own project. This one keeps
  // its old text, where nothing lies any more, instead of leading into the hidden space.
  await expect(task.start()).rejects.toThrow('No such file')
})

test.each([{ recipe: 'webpage' }, { recipe: 'stopmotion_animation', field: 'images_list' }])(
  'no $recipe shows who took the address of the folder that was meant',
  async (instructions) => {
    const path_to_folder = `${project}/stopmotions/diary`
    const data = { requested_slug: 'diary' }
    const create = () => createFolder({ path_to_type: `${project}/stopmotions`, data })
    await create()
    // Made while the first folder exists, so the task follows that one. The second folder has the
    // same path but is another folder, and must not be shown in its stead.
    const task = new Exporter({ path_to_folder, folder_to_export_to: project, instructions })
    await removeFolder({ path_to_folder })
    await create()
    await expect(task.start()).rejects.toThrow('not_found')
    // Frees the address for the next case, which uses the same one.
    await removeFolder({ path_to_folder })
  },
)

// This has to stay the last test: onExit sets a flag of the module that nothing resets, and every
// later task would fail because the server is stopping.
test('what is under way when the server ends is neither stored nor told', async () => {
  const before = await getFilesCount({ path_to_folder: project })
  const told: string[] = []
  notices.on('taskEnded', (room) => told.push(room))
  const task = new Exporter({
    ...{ path_to_folder: make, folder_to_export_to: project },
    instructions: { recipe: 'video_effects', base_media_path: clip, effect_type: 'slow_down' },
  })
  vi.spyOn(ffmpegTracker, 'createTrackedFfmpeg').mockImplementation((film) => {
    // The film is started first, so that the end of the server meets a transcoder already at work.
    const running = startFilm(film)
    onExit()
    ffmpegTracker.onExit()
    return running
  })
  await expect(task.start()).rejects.toThrow()
  // A failure is normally told to those who follow the task; here the flag suppresses even that,
  // though start() still rejects.
  expect(told).toEqual([])
  expect(await getFilesCount({ path_to_folder: project })).toBe(before)
})
