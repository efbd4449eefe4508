import type { ContentPath } from '#common/records.ts'
import { followFolders } from '../../store/folder.ts'

interface Move {
  source: ContentPath
  copy: ContentPath
  person: ContentPath
  folders: ReturnType<typeof followFolders>
}

const most = 1000
let moves: Move[] = []

/** Where a folder needs things of its surroundings, people move it by a copy, and remove the original once that has all. */
export function beginMove({ person, ...move }: Omit<Move, 'person' | 'folders'> & { person?: ContentPath }) {
  if (person) moves = [...moves.slice(1 - most), { ...move, person, folders: followFolders() }]
}

/** The copy that takes the place of a folder which somebody removes, if that ends a move of theirs. */
export function endMove(path_to_folder: ContentPath, person?: ContentPath): ContentPath | undefined {
  const move = moves.findLast(
    ({ source, folders, ...of }) => of.person === person && folders.pathNow(source) === path_to_folder,
  )
  return move?.folders.pathNow(move.copy)
}
