import { existsSync, readdirSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { CodedError, codeOf } from '#common/errors.ts'
import type { SchemaItem } from '#common/schema.ts'
import { runtime } from '../../runtime.ts'
import { caseless } from '../records/names.ts'

let looked_at = ''
let is_exact = true

/** Whether names count on the disk of the content as they are written. */
function isExact(): boolean {
  const { pathToUserContent } = runtime
  if (looked_at !== pathToUserContent) is_exact = !existsSync(path.join(pathToUserContent, 'META.TXT'))
  looked_at = pathToUserContent
  return is_exact
}

const typesIn = ({ $folders = {} }: SchemaItem): string[] =>
  Object.entries($folders).flatMap(([type, item]) => [type, ...typesIn(item)])

/** Windows opens `my-space` also as `my-space.` and `MY-SPA~1`. */
const other_names = /~\d|[. ]$|:/

/** As the disk writes them. Some school drives, encrypted drives and RAM disks don't tell, but list them all the same. */
function namesOnDisk(full_path: string, asked: string[]): string[] {
  try {
    return realpathSync.native(full_path).normalize().split(path.sep).slice(-asked.length)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') throw error
  }
  return asked.map((name, place) => {
    const listed = readdirSync(path.join(runtime.pathToUserContent, ...asked.slice(0, place)))
    const names = listed.map((other) => other.normalize())
    return (
      names.find((other) => other === name) ?? names.find((other) => caseless(other) === caseless(name)) ?? ''
    )
  })
}

/**
 * Refuses a file by another name than its own, as if it were missing. Windows and macOS would open it, but it would be
 * known under both: whoever changes the one would leave the other as it was.
 */
export function demandOwnName(full_path: string) {
  if (isExact()) return
  const asked = path.relative(runtime.pathToUserContent, full_path).normalize().split(path.sep)
  const real = namesOnDisk(full_path, asked)
  const isOther = (name: string, place: number) =>
    name !== real[place] && (caseless(name) === caseless(real[place] ?? '') || other_names.test(name))
  const others = asked.filter(isOther)
  if (others.length === 0) return
  // nobody can ask for these otherwise than they are, while copies from old disks may have them in capitals
  const fixed = [...typesIn(runtime.settings.schema), 'meta.txt']
  if (others.some((name) => !fixed.includes(name)))
    throw new CodedError('ENOENT', `Nothing has exactly this name: ${asked.join('/')}`)
}
