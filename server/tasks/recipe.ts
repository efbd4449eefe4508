import type { ContentPath, Fields } from '#common/records.ts'
import { giveWay } from '../store/disk/slices.ts'
import { readInstructions, type Read, type Readers } from './instructions.ts'

/** One task as its recipe sees it. */
export interface Job {
  /** The folder that the recipe works on. */
  path_to_folder: ContentPath
  /** A folder for all that the recipe makes; it goes when the task has ended. */
  work_folder: string
  report(progress: number): void
  /** Reports the steps of a part of the work, from 0 to 100, as the part of the whole that they are. */
  reportBetween(from: number, to: number): (percent: number) => void
}

/** Makes one file and gives its absolute path. */
export type Recipe = (job: Job, instructions: Fields) => Promise<string>

/** A recipe declares the instructions that it takes and gets them read and checked. */
export const recipe =
  <Takes extends Readers>(
    takes: Takes,
    make: (job: Job, instructions: Read<Takes>) => Promise<string>,
  ): Recipe =>
  async (job, instructions) => {
    // lists of pictures, clips or pages
    await giveWay()
    return make(job, readInstructions(takes, instructions))
  }
