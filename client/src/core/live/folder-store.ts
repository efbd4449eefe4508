import { reactive, shallowReactive, toRaw } from 'vue'
import { changedList } from '#common/list-changes.ts'
import { personal_fields, type ChangeNotices, type KnownFolder, type Moved } from '#common/notices.ts'
import type { ContentPath, Fields, FileRecord, FolderRecord } from '#common/records.ts'
import { codeOf, type ErrorCode, type ErrorRecord } from '#common/errors.ts'
import { folderAbove, isWithin, lastSegment, movedAlong, parentPath, ROOT } from '#common/paths.ts'
import type { Patience } from '../api/http.ts'
import type { Hub } from '../hub.ts'
import { explain } from '../telling/explain.ts'
import { isMissing } from '../telling/missing.ts'
import { root } from '../root.ts'
import { toast } from '../telling/toasts.ts'
import { normalizeRoomPath } from './room-name.ts'
import { syncList, syncRecord, upsert } from './sync.ts'

type Entry = FolderRecord | FolderRecord[]

interface Fetch {
  answer: Promise<Entry>
  /** Changes that arrived meanwhile: the answer may be older than they are. */
  meanwhile: (() => void)[]
  outdated: boolean
}

/** What the server answered, and when it began to read it, by its own clock. */
export interface Answer {
  data: unknown
  read_at: number
  /** Up to which number it had heard of folders that left their place. */
  heard: number
}

const GOOD_WITHOUT_ROOM = 2000

/** Says of records that can't be read at the moment why there is nothing else to see. Tells whether there are any. */
function nameOutOfReach(answer: Entry): boolean {
  const folders = [answer].flat()
  const held = [...folders, ...folders.flatMap(({ $files }) => $files ?? [])].filter(
    ({ $cant_be_read }) => $cant_be_read,
  )
  for (const record of held) record.title = record.name = record.caption = explain(record.$cant_be_read!)
  return held.length > 0
}

/**
 * The client's copies of the folders and lists that it shows, by content path. Notices and refetches change them
 * in place, so a screen keeps the object it got.
 */
export function createFolderStore({
  hub,
  fetch,
  isFollowed,
  isJoined,
  hasHeardSince,
}: {
  hub: Hub
  /** A patient one waits until the line is back. */
  fetch: (path: ContentPath, patience?: Patience) => Promise<Answer>
  /** Whether its room is joined, or was refused and is joined once it can be read. */
  isFollowed: (room: ContentPath) => boolean
  isJoined: (room: ContentPath) => boolean
  hasHeardSince: (room: ContentPath, read_at: number) => boolean
}) {
  const store = reactive<Record<ContentPath, Entry>>({})
  /** When each was fetched, and whether no change was missed since. */
  const fetched = new Map<ContentPath, { at: number; joined: boolean; read_at: number }>()
  const fetches = new Map<ContentPath, Fetch>()
  /**
   * Up to which number the server had heard of departures when each was last read. It counts also for what is still to
   * be sent after its screen has closed.
   */
  const known = new Map<ContentPath, number>()
  /**
   * Those that have moved, and the lists in them, with where they are by now. Screens that have stayed find all of it, also
   * what is new, under its former path. What happens at their former place is about others, until these are read there.
   */
  const left = shallowReactive(new Map<ContentPath, ContentPath>())

  const keyOf = (path: ContentPath) => normalizeRoomPath(path) || ROOT
  const folderAt = (key: ContentPath) => (Array.isArray(store[key]) ? undefined : store[key]) as FolderRecord
  const listAt = (key: ContentPath) => (Array.isArray(store[key]) ? store[key] : undefined)

  function isFresh(key: ContentPath) {
    const last = fetched.get(key)
    if (!last || !(key in store)) return false
    return (last.joined && isJoined(key)) || Date.now() - last.at < GOOD_WITHOUT_ROOM
  }

  function keep(key: ContentPath, answer: Entry) {
    const held = store[key]
    if (Array.isArray(held) && Array.isArray(answer)) syncList(held, answer)
    else if (held && !Array.isArray(held) && !Array.isArray(answer)) syncRecord(held, answer)
    else store[key] = answer
    return store[key]!
  }

  /** Asks the server; callers who ask at the same time share one request. */
  function refresh(key: ContentPath): Promise<Entry> {
    const running = fetches.get(key)
    if (running && !running.outdated) return running.answer
    const current: Fetch = { answer: run(), meanwhile: [], outdated: false }
    fetches.set(key, current)
    return current.answer

    async function run(): Promise<Entry> {
      try {
        let joined = isJoined(key)
        let { data: answer, read_at, heard, place } = await fetchAnew()
        // The room opened meanwhile, after a change that it doesn't tell again.
        if (!joined && isJoined(key) && !hasHeardSince(key, read_at)) {
          joined = true
          ;({ data: answer, read_at, heard, place } = await read())
        }
        joined ||= hasHeardSince(key, read_at)
        if (!answer || typeof answer !== 'object') throw { code: 'unknown_error' }
        const is_out_of_reach = nameOutOfReach(answer as Entry)
        // all screens may have left it: kept, it would pass for what one of them shows
        const newest = fetches.get(key)
        if (newest !== current) return newest?.answer ?? store[key] ?? (answer as Entry)
        // unless it has moved while it was read
        if (place === key && placeNow(key) === key) left.delete(key)
        keep(key, answer as Entry)
        if (read_at && folderAt(key)) known.set(place, heard)
        for (const change of current.meanwhile) change()
        const last = { at: Date.now(), joined, read_at }
        if (!current.outdated) fetched.set(key, last)
        // what a program holds on the server comes back by itself
        const lookAgain = () => fetched.get(key) === last && refresh(key).catch(() => {})
        if (is_out_of_reach) setTimeout(lookAgain, 10_000)
        if (!(key in store)) throw { code: 'not_found' }
        return store[key]!
      } catch (error) {
        if (key in store && fetches.get(key) === current && !movedIn(error)) await lose(key, codeOf(error))
        throw error
      } finally {
        if (fetches.get(key) === current) fetches.delete(key)
      }
    }

    /** Nothing else would tell a screen that what it goes on showing is old. */
    async function read() {
      const place = placeNow(key)
      if (place !== key) left.set(key, place)
      const { data, ...answer } = await fetch(place, key in store ? {} : undefined)
      return { ...answer, place, data: asHeldAt(key, place, data) }
    }

    /** Whoever opens a folder that no screen shows means the one that is there now, whatever this page had known there. */
    async function fetchAnew(): ReturnType<typeof read> {
      const former = knownFolder(key)
      const is_shown = former && [former.path, ...heldOf(former.path)].some((held) => held in store)
      try {
        return await read()
      } catch (error) {
        // a login that has ended: what waits for the next one belongs to the folder that was here
        if (!former || is_shown || !isMissing(codeOf(error))) throw error
        const moved = movedIn(error)
        if (!moved) await lookFor(former.path)
        // unless whoever asked for something else in it was faster
        else if (isKnown(former)) (moved.moved_to ? forgetWithin : goneFrom)(moved.path_to_folder)
        if (isKnown(former)) throw error
        current.meanwhile = []
        return fetchAnew()
      }
    }
  }

  const knownFromTheInsideOut = () => [...known].toSorted(([one], [other]) => other.length - one.length)

  /** The innermost folder around an address that this page has read. */
  function knownFolder(address: string): KnownFolder | undefined {
    const [path, heard] = knownFromTheInsideOut().find(([path]) => isWithin(address, path)) ?? []
    return path === undefined ? undefined : { path, heard: heard! }
  }

  const isKnown = ({ path, heard }: KnownFolder) => known.get(path) === heard

  /** Where something is by now for a screen that has stayed at its former place: what is opened there means the same. */
  function placeNow(path: ContentPath): ContentPath {
    const moved = moves().find(([former]) => isWithin(path, former))
    return moved ? movedAlong(path, ...moved) : path
  }
  const moves = () => [...left].filter(([former]) => former in store)

  function forgetWithin(folder: ContentPath) {
    for (const [key, now] of left)
      // a screen that has stayed there still means what went
      if (isWithin(key, folder) && (now === key || !(key in store))) left.delete(key)
    // who follows something asks for the innermost: it may have left a folder around it that is still there
    for (const [path, heard] of knownFromTheInsideOut())
      if (isWithin(path, folder)) {
        known.delete(path)
        hub.emit('folder.left', { path, heard })
      }
  }

  /** What this page held was removed while it didn't hear of it, or made private. */
  async function lose(key: ContentPath, code: ErrorCode) {
    const is_missing = isMissing(code)
    // The folder above may be gone with it. Told first, it leads people out of both.
    const above = folderAbove(key)
    if (is_missing && above && folderAt(above)) {
      await refresh(above).catch(() => {})
      if (!(key in store)) return
    }
    if (is_missing && folderAt(key)) return goneFrom(placeNow(key))
    if (!is_missing && code !== 'folder_private') return
    drop(key)
    hub.emit('folder.closed', { path: key, code })
  }

  /** A closed room may be that of a folder which is gone, which others took the place of, or which one may not see. */
  hub.on('room.closed', ({ room }) => {
    for (const held of heldOf(room)) if (held in store) refresh(held).catch(() => {})
  })

  /** The paths under which this page holds what is at a place. */
  function heldOf(place: ContentPath): ContentPath[] {
    const former = [...left.keys()].filter((key) => key !== place && placeNow(key) === place)
    return left.has(place) && place in store ? former : [place, ...former]
  }

  /** A file of a folder, under whichever path that is held. */
  const fileIn = (held: ContentPath, path_to_meta: ContentPath) =>
    folderAt(held)?.$files?.find(isNamed(path_to_meta))

  /** Applies a change at a place to what is `held` of it, and again to an answer under way. */
  function apply(place: ContentPath, change: (held: ContentPath) => void) {
    for (const held of heldOf(place)) {
      change(held)
      fetches.get(held)?.meanwhile.push(() => change(held))
    }
  }

  /** Whether the notice of an own change was faster than its answer: others may have changed the same since. */
  const hasHeard = (room: ContentPath, { $date_modified: shown = '' }: Fields, changed: Fields) =>
    isJoined(room) && (shown as string) >= (changed.$date_modified as string)

  function fileKept({ path_to_folder, meta }: { path_to_folder: ContentPath; meta: FileRecord }) {
    apply(keyOf(path_to_folder), (held) => {
      const folder = folderAt(held)
      if (folder) upsert((folder.$files ??= []), asHeldAt(held, parentPath(meta.$path), meta))
    })
  }

  function filesRemoved({ paths_to_meta }: { paths_to_meta: ContentPath[] }) {
    const names = paths_to_meta.map(lastSegment)
    apply(parentPath(paths_to_meta[0] ?? ''), (held) => {
      const folder = folderAt(held)
      if (folder?.$files)
        folder.$files = folder.$files.filter(({ $path }) => !names.includes(lastSegment($path)))
    })
  }

  /** It is read again when it is next asked for, whatever answer is on its way. */
  function outdate(key: ContentPath) {
    fetched.delete(key)
    const running = fetches.get(key)
    if (running) running.outdated = true
  }

  /** Nobody follows it any more, nor an answer that is still on its way. */
  function drop(path: ContentPath) {
    delete store[path]
    fetched.delete(path)
    fetches.delete(path)
  }

  /**
   * A folder isn't there any more, and nothing that it held. Where it has moved, it stays known: what is still to be sent
   * there goes after it, perhaps only once somebody has logged in again.
   */
  async function goneFrom(path: ContentPath, moved?: Moved['moved'], is_known = !moved) {
    const is_former = is_known && !Object.keys(store).some((key) => isWithin(placeNow(key), path))
    const moved_to = moved?.moved_to
    const in_it = [...known].flatMap(([key, heard]) => (isWithin(key, path) ? heard : []))
    // who has just followed it here may have heard more than this page has read
    const until = in_it.length ? Math.max(...in_it) : undefined
    if (moved_to) {
      for (const key of [...known.keys(), ...Object.keys(store)]) if (isWithin(key, path)) left.set(key, key)
      for (const [key, now] of left)
        if (isWithin(now, path)) {
          left.set(key, movedAlong(now, path, moved_to))
          outdate(key)
          // nobody joins anew where it was before
          if (key in store && isFollowed(key)) refresh(key).catch(() => {})
        }
      // told first, it would take along who is still in another one there, and what is sent to it would reach that
      if (moved_to in store) await know({ path: moved_to, heard: moved.heard })
      else {
        // no screen shows another one there, and whatever waits for that asks by itself
        forgetWithin(moved_to)
        known.set(moved_to, moved.heard)
      }
    } else {
      if (!moved) forgetWithin(path)
      // it may have been elsewhere before: another one that takes this place is no concern of who still shows it there
      for (const [key, now] of left) if (isWithin(now, path)) left.set(key, key)
      apply(path, () => {
        delete store[path]
        fetched.delete(path)
      })
    }
    const is_hidden = moved && !moved_to
    hub.emit(is_former ? 'folder.left' : 'folder.removed', {
      path,
      moved_to,
      until,
      since: moved?.heard,
      ...(is_hidden && { is_hidden }),
    })
  }

  /** Finds out where a folder went before anybody hears that it is gone. Tells whether it is surely still there. */
  async function lookFor(folder: ContentPath): Promise<boolean> {
    const heard = known.get(folder)
    try {
      await fetch(folder, {})
      return true
    } catch (error) {
      if (!isMissing(codeOf(error))) return false
      // it may be another one that was read there meanwhile
      if (known.get(folder) !== heard) return known.has(folder) && lookFor(folder)
      if (!movedIn(error)) goneFrom(folder)
      return false
    }
  }

  /** A folder was found there, for which something is still to be sent: another one may take the place before it is. */
  async function know({ path, heard }: KnownFolder) {
    const known_before = known.get(path) ?? heard
    // this page may have known another one there, which its screens follow first
    if (known_before < heard && (left.has(path) || !(await lookFor(path)))) forgetWithin(path)
    known.set(path, Math.max(heard, known.get(path) ?? 0))
  }

  /** Only for whoever had read it, or something in it, or is about to: the answer may be older. */
  async function folderRemoved({ path_to_folder }: ChangeNotices['folderRemoved']) {
    const key = keyOf(path_to_folder)
    const type = parentPath(key)
    apply(type, (held) => {
      const list = listAt(held)
      const place = list?.findIndex(isNamed(key)) ?? -1
      if (place !== -1) list!.splice(place, 1)
    })
    const held = [...Object.keys(store).map(placeNow), ...known.keys(), ...fetches.keys()]
    if (!held.some((path) => isWithin(path, key))) return
    await lookFor(key)
    if (!heldOf(key).some((held) => held in store)) return
    // it has come back: this page didn't hear what changed while it was elsewhere
    for (const held of Object.keys(store)) if (isWithin(placeNow(held), key)) refresh(held).catch(() => {})
  }

  return {
    store,

    knownFolder,

    placeNow,
    moves,

    know,

    /** The record that screens show of a file, also where they have stayed when its folder moved. */
    fileShown: (path_to_meta: ContentPath) =>
      heldOf(parentPath(path_to_meta)).flatMap((held) => fileIn(held, path_to_meta) ?? [])[0],

    async readFolder(path: ContentPath): Promise<FolderRecord> {
      const key = keyOf(path)
      const entry = isFresh(key) ? store[key]! : await refresh(key)
      if (!Array.isArray(entry)) return entry
      console.error(`${key} is not a folder`)
      return {} as FolderRecord
    },

    async readFolders(path: ContentPath): Promise<FolderRecord[]> {
      const key = keyOf(path)
      const entry = isFresh(key) ? store[key]! : await refresh(key)
      if (Array.isArray(entry)) return entry
      console.error(`${key} is not a list of folders`)
      return []
    },

    /**
     * Once its room is joined, an entry that was fetched before may have missed a change. What is `needed` is
     * fetched even if no screen has asked yet.
     */
    async catchUp(room: ContentPath, { needed }: { needed: boolean }) {
      for (const path of heldOf(room)) {
        const last = fetched.get(path)
        if (last) last.joined ||= hasHeardSince(path, last.read_at)
        if (path in store ? last?.joined : !needed) continue
        await refresh(path).catch((error) => console.warn(`${path} stays as it was`, error))
      }
    },

    /** Keeps a folder that was read by another way; the next read asks the server again. */
    keepOnce: (path: ContentPath, folder: FolderRecord) =>
      keep(folder.$path || keyOf(path), folder) as FolderRecord,

    /** After a change of our own that brings no data: its folder and list are read anew unless notices follow. */
    outdate(path: ContentPath) {
      for (const key of [keyOf(path), parentPath(keyOf(path))])
        if (!isJoined(key)) heldOf(placeNow(key)).forEach(outdate)
    },

    /** Changes were missed: everything is read again when it is next asked for. */
    outdateAll() {
      fetched.clear()
      for (const running of fetches.values()) running.outdated = true
    },

    drop,

    folderCreated({ path_to_type, meta }: ChangeNotices['folderCreated']) {
      apply(keyOf(path_to_type), (held) => {
        const list = listAt(held)
        if (list) upsert(list, asHeldAt(held, parentPath(meta.$path), meta))
      })
      hub.emit('folder.changed', { path: meta.$path })
    },

    folderUpdated({
      path_to_folder,
      changed_data,
      is_answer = false,
    }: ChangeNotices['folderUpdated'] & { is_answer?: boolean }) {
      const key = keyOf(path_to_folder)
      const type = parentPath(key)
      const personal = Object.entries(changed_data).filter(([name]) => personal_fields.includes(name))
      const change = (room: ContentPath, folder?: FolderRecord) => {
        const is_heard = is_answer && folder && hasHeard(room, folder, changed_data)
        Object.assign(folder ?? {}, is_heard ? Object.fromEntries(personal) : changed_data)
      }
      apply(key, (held) => change(key, folderAt(held)))
      apply(type, (held) => change(type, listAt(held)?.find(isNamed(key))))
      hub.emit('folder.changed', { path: key })
    },

    folderRemoved,

    /** The server refused what was meant for a folder that this page had `known` there, if it hasn't heard of it since. */
    folderMoved(moved: Moved['moved'], asked?: KnownFolder) {
      if (!asked || (isKnown(asked) && !left.has(asked.path)))
        goneFrom(moved.path_to_folder, moved, asked && isWithin(asked.path, moved.path_to_folder))
    },

    fileKept,

    fileCreated(notice: ChangeNotices['fileCreated']) {
      fileKept(notice)
      if (folderAt(keyOf(notice.path_to_folder))) hub.emit('file.created', { meta: notice.meta })
      else if (root.debug_mode) toast.error(`Folder missing in store : ${notice.path_to_folder}`)
    },

    fileUpdated({
      path_to_meta,
      changed_data,
      changed_list,
      is_answer = false,
    }: Omit<ChangeNotices['fileUpdated'], 'path_to_folder'> & { is_answer?: boolean }) {
      const key = parentPath(path_to_meta)
      apply(key, (held) => {
        const file = fileIn(held, path_to_meta)
        if (!file) return
        if (is_answer && hasHeard(key, file, changed_data)) return
        if (changed_list)
          file[changed_list.field] = changedList(toRaw(file)[changed_list.field], changed_list.changes)
        Object.assign(file, changed_data)
      })
    },

    fileRemoved: ({ path_to_meta }: ChangeNotices['fileRemoved']) =>
      filesRemoved({ paths_to_meta: [path_to_meta] }),
    filesRemoved,
  }
}

/** What was told or read at a place, under the paths of the screens that hold it. */
const asHeldAt = <Told>(held: ContentPath, place: ContentPath, told: Told): Told =>
  held === place
    ? told
    : JSON.parse(JSON.stringify(told), (name, value) =>
        name === '$path' && isWithin(value, place) ? movedAlong(value, place, held) : value,
      )

/** In one folder or list, wherever that is by now. */
const isNamed = (path: ContentPath) => {
  const name = lastSegment(path)
  return ({ $path }: { $path: ContentPath }) => lastSegment($path) === name
}

/** What the answer said of a move, which was told then: screens go along. */
const movedIn = (error: unknown) => ((error as ErrorRecord).err_infos as Partial<Moved> | undefined)?.moved

export type FolderStore = ReturnType<typeof createFolderStore>
