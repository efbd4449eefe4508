import { shallowReactive } from 'vue'
import type { ContentPath } from '#common/records.ts'
import type { Followed } from '@/core/folders/follow-path.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import type { CaptureMode } from '../modes.ts'
import type { CapturedItem } from './captured-item.ts'

/** Captures that are neither saved nor dropped. The browser asks before it leaves a page that has any. */
const undecided = new Map<CapturedItem, { release: () => void; since: number }>()

export const awaitDecision = (item: CapturedItem) =>
  undecided.set(item, { release: holdPage(), since: Date.now() })

/** Whether something would go with the page that its maker may still want to save. */
export const hasUndecided = () => undecided.size > 0

export const takenAt = (item: CapturedItem) => undecided.get(item)?.since

export function settle(item: CapturedItem) {
  undecided.get(item)?.release()
  undecided.delete(item)
}

/** Those that were saved without a line, and are on their way as soon as it is back. */
export const waiting = shallowReactive(new Set<CapturedItem>())

/** Those whose capture view has closed. They stay with the page until the next view of their project takes them. */
const left = shallowReactive<{ pathNow: Followed; item: CapturedItem }[]>([])

export const leave = (pathNow: Followed, item: CapturedItem) => left.push({ pathNow, item })

/** What was captured in a project that was removed since is offered in every other one. */
const findPlace = (path: ContentPath, modes: CaptureMode[]) =>
  left.findIndex(({ pathNow, item }) => modes.includes(item.mode) && (pathNow() === path || pathNow.isGone()))

export const isLeft = (path: ContentPath, modes: CaptureMode[]) => findPlace(path, modes) !== -1

export const takeLeft = (path: ContentPath, modes: CaptureMode[]): CapturedItem | undefined =>
  left.splice(findPlace(path, modes), 1)[0]?.item
