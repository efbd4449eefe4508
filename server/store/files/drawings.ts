import { CodedError } from '#common/errors.ts'
import { changedList, type ListChange } from '#common/list-changes.ts'
import { parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { notices } from '../../notices.ts'
import { changeInPlace, followFolders } from '../folders/follow.ts'
import { sizeAt } from '../meta-file.ts'
import { getPathToMeta } from '../paths.ts'
import { schemaItemOf } from '../schema.ts'
import { readFileMeta } from './read.ts'
import { saveFileMeta } from './write.ts'

const field = 'map_geom_features'

/** In bytes. Lines drawn by hand come to this shortly before they come to what a record may hold. */
const full = 12_000_000

/** What somebody has drawn, changed or removed on a map. */
interface Act extends Pick<ListChange, 'changes'> {
  /** Refuses it in the moment when it is written. */
  admit: (path_to_folder: ContentPath) => Promise<void>
}

/** What is written together. */
interface Round {
  acts: Act[]
  stored: Promise<Fields>
}

/** Those that others may still join, by the path of their map. */
const open_rounds = new Map<ContentPath, Round>()

/**
 * Changes some of the drawings on a map. To write a long record takes its time, and a whole class may draw on one map: so all
 * that comes until its turn is written together.
 */
export async function changeList({
  path_to_meta,
  changes,
  admit,
  ...list
}: ListChange & Act & { path_to_meta: ContentPath }): Promise<Fields> {
  // in lists of names, each would become a record
  if (list.field !== field || !schemaItemOf(path_to_meta).$files?.fields?.[field])
    throw new CodedError('field_not_in_schema', `${list.field} is no list of drawings`)
  // all that a class draws at once would be tried one by one, each time with the whole map
  const only_adds = changes.every(([, fields]) => fields?.id)
  if (only_adds && sizeAt(getPathToMeta(path_to_meta)) > full)
    throw new CodedError('record_too_long', 'This map is full')
  const { demandThere } = followFolders()
  const own: Act = {
    changes,
    async admit(path_to_folder) {
      // another map may have come to the address of one that has left
      demandThere(path_to_meta)
      await admit(path_to_folder)
    },
  }
  const { acts, stored } = open_rounds.get(path_to_meta) ?? openRound(path_to_meta)
  acts.push(own)
  return stored.catch((error) => {
    if (acts.length === 1) throw error
    // what can't be stored keeps nobody else's drawing from it
    return changeInPlace(path_to_meta, async () => {
      // thousands may wait of somebody who was thrown out: the map is read for none of them
      await own.admit(parentPath(path_to_meta))
      return store(path_to_meta, [own])
    })
  })
}

function openRound(path_to_meta: ContentPath): Round {
  const acts: Act[] = []
  const close = () => {
    if (open_rounds.get(path_to_meta)?.acts === acts) open_rounds.delete(path_to_meta)
  }
  // without a map at that path, it doesn't come as far as to be written
  const stored = changeInPlace(path_to_meta, () => store(path_to_meta, acts, close)).finally(close)
  const round = { acts, stored }
  open_rounds.set(path_to_meta, round)
  return round
}

/** Writes what has come until `close` is called; in the file's turn. */
async function store(path_to_meta: ContentPath, acts: Act[], close?: () => void): Promise<Fields> {
  const path_to_folder = parentPath(path_to_meta)
  const stored = await readFileMeta(path_to_meta)
  close?.()
  const changes = acts.flatMap(({ changes }) => changes)
  const meta = { ...stored, [field]: changedList((stored as Fields)[field], changes) }
  await saveFileMeta(path_to_meta, meta, async () => {
    for (const { admit } of acts) await admit(path_to_folder)
  })
  const changed_data = { $date_modified: meta.$date_modified }
  // told in the same turn, since a later change may be of the same drawing
  notices.emit('fileUpdated', path_to_folder, {
    path_to_folder,
    path_to_meta,
    changed_data,
    changed_list: { field, changes },
  })
  return changed_data
}
