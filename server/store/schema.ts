import { CodedError } from '#common/errors.ts'
import { ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import type { FieldDeclaration, SchemaItem } from '#common/schema.ts'
import { runtime } from '../runtime.ts'

/** Fields that every folder and file accepts, whatever its type. */
export const systemFields: Record<string, FieldDeclaration> = {
  $status: { type: 'string' },
  $public: { type: 'boolean' },
  $admins: { type: 'people' },
  $preview: { type: 'string' },
  $credits: { type: 'string' },
  $location: { type: 'object' },
  $origin: { type: 'string' },
  $processing: { type: 'array' },
  $contributors: { type: 'people' },
  $authors: { type: 'people' },
  $password: { type: 'string' },
  $can_be_remixed: { type: 'boolean' },
  $is_remix_of: { type: 'string' },
  $list_of_remixes: { type: 'array' },
}

/** All others with such a sign are the server's own: whoever set a file's `$path` would have others remove another one. */
export const isForPeople = (name: string) => !name.startsWith('$') || name in systemFields

export const binName = () => runtime.settings.deletedFolderName || '_bin'

/** A place where a file or an action may stand: `a.jpg.meta.txt`, `_upload`. */
const isFileOrAction = (segment: string) => segment.includes('.') || segment.startsWith('_')

/**
 * The schema item that governs a folder, a type or a file; nothing when a type on the way is unknown. What lies in
 * a bin is governed like what lives beside that bin.
 */
export function parseAndCheckSchema({
  relative_path = '',
}: {
  relative_path?: ContentPath
}): SchemaItem | undefined {
  const segments = relative_path === '' || relative_path === ROOT ? [] : relative_path.split('/')
  const bin = segments.indexOf(binName())
  if (bin !== -1) segments.length = bin

  // Types stand at the odd places. A file or action there belongs to the folder before it.
  const last = segments.at(-1)
  if (last !== undefined && segments.length % 2 === 1 && isFileOrAction(last)) segments.pop()
  if (segments.length > 6) throw new CodedError('no_schema_for_folder')

  let item: SchemaItem | undefined = runtime.settings.schema
  for (let place = 0; place < segments.length; place += 2) {
    const types: SchemaItem['$folders'] = item?.$folders
    const type = segments[place]!
    item = types && Object.hasOwn(types, type) ? types[type] : undefined
  }
  return item
}

/** The schema item of a path that must have one. */
export function schemaItemOf(relative_path: ContentPath): SchemaItem {
  const item = parseAndCheckSchema({ relative_path })
  if (!item) throw new CodedError('missing_schema_for_path', 'No schema for path')
  return item
}
