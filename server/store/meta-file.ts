import { readFile } from 'node:fs/promises'
import { parse, stringify } from 'smol-toml'
import type { ContentPath, Fields } from '#common/records.ts'
import { writeWhole } from './disk/aside.ts'
import { getPathToUserContent } from './paths.ts'
import { copy, storable } from './records/copy.ts'

export const FOLDER_META = 'meta.txt'

export const parseMeta = (text: string): Fields => copy(parse(text) as Fields)

export async function readMetaFile(...pieces: ContentPath[]): Promise<Fields> {
  return parseMeta(await readFileContent(...pieces))
}

export function readFileContent(...pieces: ContentPath[]): Promise<string> {
  return readFile(getPathToUserContent(...pieces), 'utf8')
}

export async function saveMetaAtPath(place: {
  relative_path: ContentPath
  file_slug?: string
  meta: Fields
}): Promise<void> {
  const { relative_path, file_slug = FOLDER_META, meta } = place
  await storeContent({ full_path: getPathToUserContent(relative_path, file_slug), meta })
}

/** Writes a record as TOML, a text as it is. */
export async function storeContent({ full_path, meta }: { full_path: string; meta: Fields | string }) {
  await writeWhole(full_path, typeof meta === 'string' ? meta : toToml(meta))
}

export function toToml(meta: Fields): string {
  const text = stringify(storable(meta))
  // A meta file that can't be read back would lose its folder: fail while the old one still stands.
  parse(text)
  return text
}
