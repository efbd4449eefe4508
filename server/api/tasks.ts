import { folderAbove, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { inBackground } from '../log/background.ts'
import { dev } from '../log/dev-log.ts'
import { journal } from '../log/journal.ts'
import { publicAddress } from '../public-address.ts'
import { admits, type Right } from '../rights/allow.ts'
import { demandOpenMedias, demandPresentMedias, pathsIn } from '../rights/medias.ts'
import { Refusal } from '../rights/refusal.ts'
import { withMedias } from '../store/disk/removed.ts'
import { updateFolder } from '../store/folder.ts'
import { asRecord } from '../store/transfer/json.ts'
import { Exporter } from '../tasks/exporter.ts'
import { isPage } from '../tasks/places.ts'
import { signed, unsigned } from './files/messages.ts'
import { demandShort } from './handling/body.ts'
import { follow, type Call, type Handler } from './handling/router.ts'
import { tellFileCreated, tellFolderUpdated } from './handling/tell.ts'

interface Start {
  event: 'export' | 'generate_preview'
  folder_to_export_to: ContentPath
  /** What it takes there. */
  right: Right
  instructions: Fields
  /** What is done with the new file. */
  finish: (file: FileRecord) => void | Promise<void>
}

/** In letters: what tasks are to do stays in memory until they end. Thirty endless films take a third. */
const MOST = 100_000_000
/** What a task takes besides, however little it is to do. */
const EACH = 20_000
/** Films of a hundred pieces take less. */
const SHORT = 50_000

interface Wish {
  from: string
  person?: ContentPath
  length: number
}
const wishes = new Set<Wish>()

/**
 * Nobody takes more than they leave to others at the same address. Somebody with many accounts would still leave nothing
 * in the end: so who waits for nothing may always ask for something short.
 */
function demandRoomFor(wish: Wish) {
  const near = [...wishes].filter(({ from }) => from === wish.from)
  const own = near.filter(({ person }) => person === wish.person)
  if (own.length === 0 && wish.length <= SHORT) return
  if ([...near, ...own, wish].reduce((sum, { length }) => sum + length, 0) <= MOST) return
  throw new Refusal(429, 'record_too_long', 'The tasks that wait take too much memory')
}

/** Answers with the task's id at once; its room tells those who follow it how it goes, also who comes after its end. */
async function startTask(call: Call, { event, finish, right, instructions, ...wish }: Start) {
  const { caller, request, response } = call
  const { path_to_folder } = call.place
  const admit = admits(right, caller)
  const medias = pathsIn(instructions)
  const demandMedias = () => demandOpenMedias(medias, caller.person)
  await demandMedias()
  await admit(wish.folder_to_export_to)
  await demandPresentMedias(medias)
  const additional_meta = {
    ...unsigned(wish.folder_to_export_to, asRecord(instructions.additional_meta)),
    ...signed(wish.folder_to_export_to, caller.person),
  }
  // What is printed leads readers to where people are, and not to where the server finds itself.
  const public_address = publicAddress(request.get('origin'))
  const { from, person } = caller
  const waiting = { from, person, length: EACH + JSON.stringify(instructions).length }
  demandRoomFor(waiting)
  wishes.add(waiting)
  const task = new Exporter({
    ...{ ...wish, path_to_folder, admit, demandMedias },
    instructions: { ...instructions, additional_meta, public_address },
  })
  const about = event === 'export' ? { folder_to_export_to: wish.folder_to_export_to } : {}
  const tell = (outcome: string, details: Fields) =>
    journal.log({
      from: 'api2',
      event,
      details: { outcome, path_to_folder, ...details, task_id: task.id, author_path: caller.person },
    })
  const run = async () => {
    try {
      const file = await withMedias(() => task.start())
      await finish(file)
      tell('success', { ...about, exported_path_to_meta: file.$path })
    } catch (error) {
      const error_message = error instanceof Error ? error.message : String(error)
      dev.error(`Failed to ${event === 'export' ? 'export file' : 'generate preview'}: ${error_message}`)
      tell('error', { error_message })
    } finally {
      wishes.delete(waiting)
    }
  }
  tell('started', about)
  response.json({ task_id: task.id })
  inBackground(`the task ${task.id}`, follow(call, run()))
}

/** The folder that gets the result: the one above when that is asked for and there is one. */
const targetOf = ({ place: { path_to_folder }, body }: Call): ContentPath =>
  (body.export_to_parent_folder === true && folderAbove(path_to_folder)) || path_to_folder

function exportTo(call: Call, instructions: Fields) {
  const folder_to_export_to = targetOf(call)
  return startTask(call, {
    event: 'export',
    folder_to_export_to,
    right: 'contribute',
    instructions,
    finish: (file) => tellFileCreated(parentPath(file.$path), file),
  })
}

export const exportFolder: Handler = async (call) => {
  // only films are made of lists that may be long: millions of pages to print would hold up everybody
  if (isPage(call.body.recipe)) demandShort(call)
  return exportTo(call, call.body)
}

/** Contributors may have media optimised, and nothing else. */
export const optimizeFile: Handler = (call) => exportTo(call, { ...call.body, recipe: 'optimize_media' })

/** Makes a picture of a folder's page and then its cover of it. */
export const generatePreview: Handler = (call) =>
  startTask(call, {
    event: 'generate_preview',
    folder_to_export_to: call.place.path_to_folder,
    right: 'admin',
    instructions: call.body,
    async finish({ $path: path_to_meta }) {
      const path_to_folder = parentPath(path_to_meta)
      const changed = await updateFolder({
        path_to_folder,
        data: { path_to_meta },
        update_cover_req: true,
        admit: admits('admin', call.caller),
      })
      tellFolderUpdated(path_to_folder, changed)
    },
  })
