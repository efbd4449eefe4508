import { joinPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { binName } from '../../store/schema.ts'

/** What the address of a request names. */
export interface Place {
  /** The type of the folder, or the type that the request lists. */
  path_to_type: ContentPath
  /** The folder, or the one that holds the listed type. */
  path_to_folder: ContentPath
  meta_filename: string
  path_to_meta: ContentPath
  path_to_folder_in_bin: ContentPath
  /** The last segment of addresses that name no content: a journal file, a connected user. */
  name: string
}

/** How many segments the head of a pattern takes: types and slugs in turn, three levels deep. */
const heads: Record<string, number[]> = { FIRST_FOLDER: [2], FOLDER: [2, 4, 6], TYPE: [1, 3, 5] }

/**
 * Reads a pattern of the route table once. It may begin with FOLDER, FIRST_FOLDER or TYPE; in what follows FILE is
 * the name of a meta file, which holds a point, BINNED a folder in the bin and NAME any segment.
 */
export function matcher(pattern: string): (segments: string[]) => Place | undefined {
  const parts = pattern === '' ? [] : pattern.split('/')
  const [head, ending = ''] = (parts[0] ?? '').split(/(?=\.zip$)/)
  const lengths = heads[head!]
  const tail = lengths ? parts.slice(1) : parts

  return (segments) => {
    const length = segments.length - tail.length
    if (!(lengths ?? [0]).includes(length)) return
    const names = segments.slice(0, length)
    if (ending) {
      const last = names.pop()!
      if (!last.endsWith(ending) || last === ending) return
      names.push(last.slice(0, -ending.length))
    }
    // what lies in a bin is reached by the routes of bins alone, which ask for other rights
    if (names.includes(binName())) return
    const place = placeOf(names)
    for (const [index, part] of tail.entries()) {
      const segment = segments[length + index]!
      if (part === 'FILE') {
        if (!segment.includes('.')) return
        place.meta_filename = segment
        place.path_to_meta = joinPath(place.path_to_folder, segment)
      } else if (part === 'BINNED') {
        place.path_to_folder_in_bin = joinPath(place.path_to_type, binName(), segment)
      } else if (part === 'NAME') {
        place.name = segment
      } else if (part !== segment) return
    }
    return place
  }
}

function placeOf(names: string[]): Place {
  const path = joinPath(...names)
  const above = joinPath(...names.slice(0, -1))
  const names_folder = names.length > 0 && names.length % 2 === 0
  return {
    path_to_type: names_folder ? above : path,
    path_to_folder: names_folder ? path : above,
    meta_filename: '',
    path_to_meta: '',
    path_to_folder_in_bin: '',
    name: '',
  }
}

/** The segments of an address, or nothing when one of them could lead out of its folder. */
export function segmentsOf(address: string): string[] | undefined {
  const parts = address.split('/').slice(1)
  if (parts.at(-1) === '') parts.pop()
  try {
    const segments = parts.map(decodeURIComponent)
    return segments.some((segment) => /^(\.\.?)?$|[/\\\0]/.test(segment)) ? undefined : segments
  } catch {
    return undefined
  }
}

/** An address as people read it, or as it came when it makes no sense. */
export function decoded(address: string): string {
  try {
    return decodeURIComponent(address)
  } catch {
    return address
  }
}
