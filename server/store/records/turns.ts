import { inTurn } from '#common/in-turn.ts'
import type { ContentPath } from '#common/records.ts'
import { limited } from '../disk/queues.ts'

/** Types whose turn somebody has. Whoever adds a thousand folders stands in a `line` of their own. */
const types = new Map<ContentPath, ReturnType<typeof limited>>()

/**
 * Changes of one meta file run one after the other, and so do those that give names or unique values within a type.
 * Who needs both takes the type's turn first.
 */
export async function inTurnOfType<T>(path_to_type: ContentPath, job: () => Promise<T>, line?: string) {
  const turns = types.get(path_to_type) ?? limited(1)
  types.set(path_to_type, turns)
  try {
    return await turns(job, { line })
  } finally {
    if (turns.hasPlace()) types.delete(path_to_type)
  }
}

export const inTurnOfFolder = <T>(path_to_folder: ContentPath, job: () => Promise<T>) =>
  inTurn(`folder ${path_to_folder}`, job)

export const inTurnOfFile = <T>(path_to_meta: ContentPath, job: () => Promise<T>) =>
  inTurn(`file ${path_to_meta}`, job)
