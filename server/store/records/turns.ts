import type { ContentPath } from '#common/records.ts'
import { takeTurns } from '../disk/queues.ts'

/**
 * Changes of one meta file run one after the other, and so do those that give names or unique values within a type.
 * Who needs both takes the type's turn first.
 */
export const inTurnOfType = <T>(path_to_type: ContentPath, job: () => Promise<T>) =>
  takeTurns(`type ${path_to_type}`, job)

export const inTurnOfFolder = <T>(path_to_folder: ContentPath, job: () => Promise<T>) =>
  takeTurns(`folder ${path_to_folder}`, job)

export const inTurnOfFile = <T>(path_to_meta: ContentPath, job: () => Promise<T>) =>
  takeTurns(`file ${path_to_meta}`, job)
