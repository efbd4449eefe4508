import { statSync } from 'node:fs'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'
import type { Fields } from '#common/records.ts'
import { writeWhole } from '../disk/aside.ts'
import { giveWay, readSmallText } from '../disk/slices.ts'
import type { CopyFile } from '../disk/tree.ts'
import { readFields, storeContent } from '../meta-file.ts'
import { isMediaFilename, isMetaFilename } from '../paths.ts'
import { hasReadableContent } from '../records/media-types.ts'
import { binName } from '../schema.ts'
import { LONGEST_SHOWN } from './texts.ts'

interface Held {
  /** It lies in a bin. */
  is_removed: boolean
  /** Others wait: what takes longer fails with `changed_meanwhile`, and is asked for again later. */
  at_once: boolean
}

/** Gives what must change in a record where it goes, or in a text, which comes as `$content`. */
export type Fit = (fields: Fields, held: Held) => Promise<Fields>

/** Copies a folder's files with what must change in them, and all others as `copy` does. */
export const fitted =
  (fit: Fit, copy: CopyFile, at_once = false): CopyFile =>
  async (source, destination) => {
    const name = path.basename(source)
    const held = { is_removed: path.basename(path.dirname(source)) === binName(), at_once }
    await giveWay()
    if (isMetaFilename(name)) {
      const meta = await readRecord(source)
      const changed = meta && (await fit(meta, held))
      if (changed && Object.keys(changed).length > 0)
        return storeContent({ full_path: destination, meta: { ...meta, ...changed } })
    } else if (isMediaFilename(name) && hasReadableContent(name) && statSync(source).size <= LONGEST_SHOWN) {
      const { $content } = await fit({ $content: await readSmallText(source) }, held)
      if ($content !== undefined) return writeWhole(destination, String($content))
    }
    return copy(source, destination)
  }

/** A damaged record goes along as it is: nobody sees it. */
async function readRecord(full_path: string): Promise<Fields | undefined> {
  try {
    return await readFields(full_path)
  } catch (error) {
    if (codeOf(error) === 'cant_be_read_now') throw error
    return undefined
  }
}
