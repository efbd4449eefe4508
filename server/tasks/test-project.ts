/*
 * Sets up a project for tests of the exporter, runs tasks in it and reports what they made. A test
 * calls `makeTestProject` first and keeps the function it returns for the removal, may add media
 * in between, and then starts a task with `runTask`, or with `runFilmTask`, which builds on it and
 * probes the film. The outcome is gathered from the notices sent while the task runs, not from
 * what its start returns.
 */
import { dirname, join } from 'node:path'
import type { TaskEnd } from '#common/notices.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { ffmpegTracker, type ProbedStream } from '../media/ffmpeg-tracker.ts'
import { notices } from '../notices.ts'
import { runtime } from '../runtime.ts'
import { createFolder } from '../store/folder.ts'
import { addFileToFolder } from '../store/file.ts'
import { getPathToUserContent } from '../store/paths.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { Exporter } from './exporter.ts'

export const project = 'spaces/atelier/projects/masks'
export const make = `${project}/makes/film`
export const animation = `${project}/stopmotions/dance`

/** For tests: a project that holds a make, and their removal. */
export async function makeTestProject() {
  const clean = await makeTestContent()
  // Parents come before what lies in them. For the make, the type's path is
  // `spaces/atelier/projects/masks/makes` and the slug is `film`.
  for (const path of ['spaces/atelier', project, make, animation])
    await createFolder({ path_to_type: dirname(path), data: { requested_slug: path.split('/').at(-1) } })
  return clean
}

/** Adds a media that `write` makes and gives the content path by which instructions name it. */
export async function addMedia(
  name: string,
  write: (full_path: string) => Promise<unknown>,
  path_to_folder = project,
): Promise<ContentPath> {
  const full_path_to_file = join(runtime.pathToCache, name)
  await write(full_path_to_file)
  // For `clip.mp4`, the store is asked for `clip`, but the path returned below is put together
  // from `name`, so it fits just when the store keeps that name.
  const desired_filename = name.split('.')[0]!
  await addFileToFolder({ full_path_to_file, desired_filename, path_to_folder })
  return `/${path_to_folder}/${name}`
}

/** Runs a task in the make, its result going to the project, and tells what became of it and what it told. */
export async function runTask(instructions: Fields, path_to_folder = make) {
  const task = new Exporter({ path_to_folder, folder_to_export_to: project, instructions })
  const steps: number[] = []
  const ends: TaskEnd[] = []
  const step = (_room: string, notice: { task_id: string; progress: number }) =>
    notice.task_id === task.id && steps.push(notice.progress)
  const end = (room: string, notice: TaskEnd) => room === `task_${task.id}` && ends.push(notice)
  // Must come before the start, or early notices would be missed. What is told after the start has
  // settled isn't counted.
  notices.on('taskStatus', step).on('taskEnded', end)
  // A failure isn't thrown here, since it shows in the end that the task tells.
  await task.start().catch(() => {})
  notices.off('taskStatus', step).off('taskEnded', end)

  if (ends.length !== 1) throw new Error(`The task told its end ${ends.length} times`)
  const { event, message } = ends[0]!
  // The missing `path` is how `runFilmTask` knows that there is no film.
  if (event !== 'completed') return { steps, info: message.info }
  const name = message.file.$media_filename!
  return { steps, name, file: message.file, path: getPathToUserContent(project, name) }
}

/** Runs a task that makes a film and tells what it is like. */
export async function runFilmTask(instructions: Fields, path_to_folder = make) {
  const { path, info, steps } = await runTask(
    { output_width: 320, output_height: 180, ...instructions },
    path_to_folder,
  )
  if (!path) throw new Error(info)
  const { format, streams } = await ffmpegTracker.ffprobe(path)
  const of = (type: string) => streams.find(({ codec_type }) => codec_type === type) as Stream | undefined
  // A film without sound has `undefined` here, and `sound` below stays `undefined` instead of
  // becoming NaN.
  const [picture, sound] = [of('video'), of('audio')]
  return {
    path,
    steps,
    length: Number(format.duration),
    colours: picture?.color_primaries,
    size: picture && [picture.width, picture.height],
    frames: picture && Number(picture.nb_frames),
    sound: sound && Number(sound.duration),
  }
}

type Stream = ProbedStream & { nb_frames: string; color_primaries?: string; duration: string }
