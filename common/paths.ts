import type { ContentPath } from './records.ts'

export const ROOT: ContentPath = '.'

/** The path without its last segment: the type of a folder, the folder of a file. */
export function parentPath(path: ContentPath): ContentPath {
  const end = path.lastIndexOf('/')
  return end === -1 ? ROOT : path.slice(0, end)
}

export function lastSegment(path: ContentPath): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** The folder that holds a folder: `spaces/s` for `spaces/s/projects/p`, nothing for a first-level folder. */
export function folderAbove(path_to_folder: ContentPath): ContentPath | undefined {
  const above = parentPath(parentPath(path_to_folder))
  return above === ROOT ? undefined : above
}

/** The folder and every folder that holds it, from the inside out. */
export function folderLine(path_to_folder: ContentPath): ContentPath[] {
  const line = [path_to_folder]
  for (let above = folderAbove(path_to_folder); above; above = folderAbove(above)) line.push(above)
  return line
}

/** Whether a path is that of a folder, or of something that lies in it. */
export const isWithin = (path: ContentPath, folder: ContentPath): boolean =>
  path === folder || path.startsWith(`${folder}/`)

/** Where something within a folder is once that folder has moved. */
export const movedAlong = (path: ContentPath, from: ContentPath, to: ContentPath): ContentPath =>
  to + path.slice(from.length)

/** The lists in which a path stands, from the inside out: `spaces/s/projects` and `spaces` for a project. */
export function listsAbove(path: ContentPath): ContentPath[] {
  const segments = path.split('/')
  const lists = segments.map((_name, place) => segments.slice(0, place).join('/'))
  return lists.filter((_list, place) => place % 2 === 1).toReversed()
}

export function joinPath(...pieces: string[]): ContentPath {
  return pieces.filter((piece) => piece && piece !== ROOT).join('/') || ROOT
}

/** Only people log in. */
export const isAccount = (path_to_folder: ContentPath) => parentPath(path_to_folder) === 'authors'

/** The files of a chat are messages. */
export const isChat = (path_to_folder: ContentPath) => parentPath(path_to_folder) === 'chats'

/**
 * The address of the page that shows a folder. Slugs stay as they are, whatever words they hold; but a folder that came
 * in an archive may be named `x%2F..%2Fpage.html`, and must not lead to that page. Somebody else may have written what is
 * no folder's path: with two slashes in a row, it could lead to another site.
 */
export function createURLFromPath(path: ContentPath): string {
  const [, type, slugs] = path.match(/^(authors|spaces|events|pages)\/(.*)$/s) ?? []
  const rest = slugs?.replace(/[%?#\\\s]/g, encodeURIComponent)
  if (type === 'authors') return `/@${rest}`
  if (type === 'events') return `/#${rest}`
  if (type === 'pages') return `/p/${rest}`
  if (type === 'spaces') return `/+${rest!.replace(/^([^/]*)\/projects\//, '$1/')}`
  return path.replace(/^[/\\\s]+|[/\\\s]{2,}/g, '/')
}
