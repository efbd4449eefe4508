import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { parentPath } from '#common/paths.ts'
import {
  hidden_fields,
  readsWholeHistory,
  visibleTo,
  without,
  withoutPersonal,
  type Reader,
} from '../../rights/shown.ts'
import { runtime } from '../../runtime.ts'
import { giveWay, readSmallText } from '../../store/disk/slices.ts'
import { getEntries, META_ARCHIVE_FILENAME } from '../../store/history.ts'
import { alone, LARGEST_META, mayBeSecondMeta, parseMeta, toToml } from '../../store/meta-file.ts'

/** Fields of a folder or a file. A text of somebody's own may be called `planmeta.txt` or `Meta (company).txt`. */
const holdsFields = (full_path: string) =>
  /(^|[/\\.])meta\.txt$/.test(full_path) ||
  (mayBeSecondMeta(path.basename(full_path)) && !existsSync(`${full_path}.meta.txt`))

const secret = ['$password']
/** Hundreds of files have nothing to hide, and aren't even parsed. */
const hides = new RegExp([...secret, ...hidden_fields].join('|').replaceAll('$', '\\$'))

/** Gives a file of the content folder as somebody may read it, when that differs from how it lies on the disk. */
export const readableBy = (reader: Reader) => async (full_path: string) => {
  const $path = path.relative(runtime.pathToUserContent, full_path).split(path.sep).join('/')
  if (holdsFields(full_path)) {
    const { size } = await stat(full_path)
    // no record was ever that long, whatever its name
    if (size > LARGEST_META) return
    // by many downloads at once, all of them would be in memory before the first has its turn
    await giveWay()
    return alone(size, async () => {
      const text = await readSmallText(full_path)
      if (hides.test(text)) return Buffer.from(withoutHidden(text, $path, reader))
    })
  }
  const path_to_folder = parentPath($path)
  const is_of_person = path.basename(full_path) === META_ARCHIVE_FILENAME && $path.startsWith('authors/')
  if (!is_of_person || readsWholeHistory(reader, path_to_folder)) return
  const entries = await getEntries({ path_to_folder })
  return Buffer.from(entries.map((entry) => `${JSON.stringify(withoutPersonal(entry))}\n`).join(''))
}

function withoutHidden(text: string, $path: string, reader: Reader) {
  try {
    const { $path: _place, ...fields } = visibleTo(reader, { ...parseMeta(text), $path })
    return toToml(without(fields, secret))
  } catch {
    // a damaged file is still worth having
    return text.replace(/^.*\n?/gm, (line) => (hides.test(line) ? '' : line))
  }
}
