import { existsSync, readdirSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { LRUCache } from 'lru-cache'
import { CodedError, codeOf } from '#common/errors.ts'
import type { SchemaItem } from '#common/schema.ts'
import { runtime } from '../../runtime.ts'
import { asOpened } from '../records/names.ts'

let looked_at = ''
let is_exact = true
/** Linux gives back whatever name it was asked for. */
let tells_names = true

/** Whether names count on the disk of the content as they are written. */
function isExact(): boolean {
  const { pathToUserContent } = runtime
  if (looked_at === pathToUserContent) return is_exact
  const names = ['meta.txt', 'META.TXT'].map((name) => path.join(pathToUserContent, name))
  is_exact = !existsSync(names[1]!)
  tells_names = is_exact || new Set(names.map(realNameOf)).size === 1
  looked_at = pathToUserContent
  return is_exact
}

function realNameOf(full_path: string): string | undefined {
  try {
    return realpathSync.native(full_path)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') throw error
    return undefined
  }
}

const typesIn = ({ $folders = {} }: SchemaItem): string[] =>
  Object.entries($folders).flatMap(([type, item]) => [type, ...typesIn(item)])

/** Windows opens `my-space` also as `MY-SPA~1`, and `class-party.mp4` as `CLASS-~1.MP4`. */
const short_name = /~\d/

/**
 * As the disk writes them. Linux, and some school drives, encrypted drives and RAM disks don't tell, but list them all
 * the same.
 */
function namesOnDisk(full_path: string, asked: string[]): string[] {
  const real = tells_names ? realNameOf(full_path) : undefined
  if (real !== undefined) return real.normalize().split(path.sep).slice(-asked.length)
  return asked.map((name, place) => {
    const folder = path.join(runtime.pathToUserContent, ...asked.slice(0, place))
    if (listed.get(folder)?.has(name)) return name
    const names = readdirSync(folder).map((other) => other.normalize())
    listed.set(folder, new Set(names))
    return (
      names.find((other) => other === name) ?? names.find((other) => asOpened(other) === asOpened(name)) ?? ''
    )
  })
}

/** Names that were there, of folders that are read now: each of a thousand files would list all others. */
const listed = new LRUCache<string, Set<string>>({ max: 100 })

const placesOf = (full_path: string) =>
  path.relative(runtime.pathToUserContent, full_path).normalize().split(path.sep)

/** Whether somebody gave its name to what is there, and not the disk by itself. */
export function isCalledSo(full_path: string): boolean {
  if (!short_name.test(path.basename(full_path)) || isExact() || !existsSync(full_path)) return true
  const asked = placesOf(full_path)
  return namesOnDisk(full_path, asked).at(-1) === asked.at(-1)
}

/**
 * Refuses a file by another name than its own, as if it were missing. Windows and macOS would open it, but it would be
 * known under both: whoever changes the one would leave the other as it was.
 */
export function demandOwnName(full_path: string) {
  if (isExact()) return
  const asked = placesOf(full_path)
  const real = namesOnDisk(full_path, asked)
  const isOther = (name: string, place: number) =>
    name !== real[place] && (asOpened(name) === asOpened(real[place] ?? '') || short_name.test(name))
  const others = asked.filter(isOther)
  if (others.length === 0) return
  // nobody can ask for these otherwise than they are, while copies from old disks may have them in capitals
  const fixed = [...typesIn(runtime.settings.schema), 'meta.txt']
  if (others.some((name) => !fixed.includes(name)))
    throw new CodedError('ENOENT', `Nothing has exactly this name: ${asked.join('/')}`)
}
