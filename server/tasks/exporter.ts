import { randomUUID } from 'node:crypto'
import { codeOf, type ErrorCode, type ErrorRecord } from '#common/errors.ts'
import { basename, dirname } from 'node:path'
import type { TaskEnd } from '#common/notices.ts'
import { folderLine, isWithin, joinPath } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { copyAllThumbsForFile, fullPathTo } from '../media/thumbs/thumb-files.ts'
import { notices } from '../notices.ts'
import { asKnown } from '../rights/shown.ts'
import { runtime } from '../runtime.ts'
import { addFileToFolder, getFileWhereItIs } from '../store/file.ts'
import { followFolders } from '../store/folder.ts'
import { slug } from '../store/records/names.ts'
import { discard } from '../store/disk/patience.ts'
import { giveWay } from '../store/disk/slices.ts'
import { createUniqueFolderInCache } from '../store/disk/work-folder.ts'
import { isPage, placesFor } from './places.ts'
import { recipes } from './recipes.ts'

let ending = false

/** What a task makes while the server ends is not whole: it is neither stored nor told. */
export function onExit() {
  ending = true
}

/** The code of a failure that is foreseen. A file that went away may be told of by the system itself. */
function reasonOf(error: unknown): ErrorCode | undefined {
  const code = codeOf(error)
  return code === 'unknown_error' ? undefined : code === 'ENOENT' ? 'media_is_missing' : code
}

/** One long job: it follows a recipe, tells its progress in a room of its own and stores what it made. */
export class Exporter {
  readonly id = randomUUID()
  readonly path_to_folder: ContentPath
  readonly folder_to_export_to: ContentPath
  /** As text: lists of small things take twenty times its length, and may wait for hours. */
  readonly #instructions: string
  /** Refuses what was made where it lands: the right to it may have ended while it was made. */
  readonly admit?: (path_to_folder: ContentPath) => Promise<void>
  /** Refuses the medias that it names, if one was closed to whoever asked. There may be thousands. */
  readonly demandMedias?: () => Promise<void>
  last_progress = 0
  readonly #folders = followFolders()

  constructor(
    task: Pick<Exporter, 'path_to_folder' | 'folder_to_export_to' | 'admit' | 'demandMedias'> & {
      instructions: Fields
    },
  ) {
    this.path_to_folder = task.path_to_folder
    this.folder_to_export_to = task.folder_to_export_to
    this.#instructions = JSON.stringify(task.instructions)
    this.admit = task.admit
    this.demandMedias = task.demandMedias
    // from now on there is a task to hear of
    this.#tellStatus()
  }

  /**
   * Gives the new file, to be told of at once: later it may have moved, or got its pictures. However it ends, those who
   * follow the task hear of it once.
   */
  async start(): Promise<FileRecord> {
    try {
      const path_to_meta = await this.#makeFile()
      const file = await getFileWhereItIs(this.#folders, path_to_meta)
      const known = await asKnown(file, path_to_meta, async (path) => this.admit?.(path))
      this.#tellEnd({ task_id: this.id, event: 'completed', message: { file: known } })
      return file
    } catch (error) {
      const info = error instanceof Error ? error.message : String(error)
      dev.error(`An error happened: ${info}`)
      // it may name the place where the folder went, which is closed to whoever asked
      const told = await this.#demandRight().then(
        () => info.replaceAll(runtime.pathToUserContent, ''),
        codeOf,
      )
      if (!ending)
        this.#tellEnd({
          ...{ task_id: this.id, event: 'failed' },
          message: { info: told, code: reasonOf(error), err_infos: (error as ErrorRecord).err_infos },
        })
      throw error
    }
  }

  async #makeFile(): Promise<ContentPath> {
    const left_over: string[] = []
    const clearUp = async () => {
      for (const path of left_over.splice(0)) await discard(path)
    }
    try {
      const { name, inTurn, shows_folder } = this.#kind()
      const follow = Object.hasOwn(recipes, name) ? recipes[name] : undefined
      if (!follow) throw new Error('recipe_handling_missing')

      const make = async () => {
        if (ending) throw new Error('The server is stopping')
        await this.#demandRight()
        // of an earlier try
        await clearUp()
        const work_folder = await createUniqueFolderInCache(name)
        left_over.push(work_folder)
        await giveWay()
        const instructions = this.#read((value) => (typeof value === 'string' ? this.#now(value) : value))
        const produced = await follow(this.#job(work_folder), instructions)
        // pages come in a folder of their own
        left_over.push(dirname(produced))
        // it may show what was written there after they were thrown out
        await this.#demandRight()
        return produced
      }
      // Each try takes its turn, or whoever moves a folder there and back would keep the places from everybody.
      const makeInTurn = () => inTurn(make, () => this.#tellStatus({ is_waiting: true }))
      const produced = await this.#folders.retry(
        shows_folder ? this.path_to_folder : this.folder_to_export_to,
        makeInTurn,
        { even_if_done: shows_folder },
      )
      if (ending) throw new Error('The server is stopping')
      return await this.#store(produced, name)
    } finally {
      await clearUp()
    }
  }

  /** The folder may have gone to where whoever asked may not read it. */
  async #demandRight() {
    await this.demandMedias?.()
    for (const path of [this.path_to_folder, this.folder_to_export_to]) {
      const place = this.#folders.pathNow(path)
      if (place !== undefined) await this.admit?.(place)
    }
  }

  #kind() {
    const instructions = this.#read()
    const name = String(instructions.recipe)
    // What was read from a folder while it moved may lack something, where another film fails. Once it is removed, it
    // would show who took its address.
    const shows_folder = isPage(name) || instructions.field !== undefined
    return { name, inTurn: placesFor(instructions), shows_folder }
  }

  #read(as?: (value: unknown) => unknown): Fields {
    return JSON.parse(this.#instructions, as && ((_name, value) => as(value)))
  }

  /**
   * Where a folder or media of the project lies by now, if the text names one. Others may have gone to where whoever asked may
   * not look.
   */
  #now(text: string): string {
    const path = text.replace(/^\//, '')
    const [folder_now, path_now] = [this.path_to_folder, path].map(this.#folders.pathNow)
    const project = folder_now && folderLine(folder_now).at(-2)
    if (!project || !path_now || !isWithin(path_now, project)) return text
    return text.slice(0, text.length - path.length) + path_now
  }

  #job(work_folder: string) {
    const report = (progress: number) => this.#tellProgress(Math.round(progress))
    return {
      path_to_folder: this.#now(this.path_to_folder),
      work_folder,
      report,
      reportBetween: (from: number, to: number) => (percent: number) =>
        report(from + (Math.min(100, Math.max(0, percent)) / 100) * (to - from)),
    }
  }

  async #store(full_path_to_file: string, recipe: string): Promise<ContentPath> {
    const { suggested_file_name, additional_meta } = this.#read()
    const meta_filename = await this.#folders.stay(this.folder_to_export_to, async (path_to_folder) => {
      const name = await addFileToFolder({
        full_path_to_file,
        desired_filename: suggested_file_name ? slug(suggested_file_name) : recipe,
        path_to_folder,
        additional_meta: { ...(additional_meta as Fields | undefined) },
        admit: this.admit,
      })
      // films bring their stills along
      await copyAllThumbsForFile({
        full_path_to_thumb: dirname(full_path_to_file),
        full_path_to_new_thumb: fullPathTo(path_to_folder),
        media_filename: basename(full_path_to_file),
        new_filename: name.replace(/\.meta\.txt$/, ''),
      })
      return name
    })
    return joinPath(this.folder_to_export_to, meta_filename)
  }

  #tellProgress(progress: number) {
    if (progress === this.last_progress) return
    this.last_progress = progress
    this.#tellStatus()
  }

  #tellStatus(more: { is_waiting?: boolean } = {}) {
    const status = { task_id: this.id, progress: this.last_progress, ...more }
    notices.emit('taskStatus', `task_${this.id}`, status)
  }

  #tellEnd(end: TaskEnd) {
    notices.emit('taskEnded', `task_${this.id}`, end)
  }
}
