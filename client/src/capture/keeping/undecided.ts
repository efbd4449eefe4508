import { shallowReactive } from 'vue'
import { isWithin } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { hub } from '@/core/hub.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import type { CaptureMode } from '../modes.ts'
import type { CapturedItem } from './captured-item.ts'

/** Captures that are neither saved nor dropped. The browser asks before it leaves a page that has any. */
const undecided = new Map<CapturedItem, { release: () => void; since: number }>()

export const awaitDecision = (item: CapturedItem) =>
  undecided.set(item, { release: holdPage(), since: Date.now() })

export const takenAt = (item: CapturedItem) => undecided.get(item)?.since

export function settle(item: CapturedItem) {
  undecided.get(item)?.release()
  undecided.delete(item)
}

/** Those whose capture view has closed. They stay with the page until the next view of their project takes them. */
const left = shallowReactive<{ pathNow: () => ContentPath; item: CapturedItem }[]>([])

export const leave = (pathNow: () => ContentPath, item: CapturedItem) => left.push({ pathNow, item })

/** What was captured in a project that was removed since is offered in every other one. */
const removed = shallowReactive(new Set<ContentPath>())
hub.on('folder.removed', ({ path, moved_to }) => moved_to || removed.add(path))
const isWithoutPlace = (path: ContentPath) => [...removed].some((folder) => isWithin(path, folder))

const findPlace = (path: ContentPath, modes: CaptureMode[]) =>
  left.findIndex(
    ({ pathNow, item }) => modes.includes(item.mode) && (pathNow() === path || isWithoutPlace(pathNow())),
  )

export const isLeft = (path: ContentPath, modes: CaptureMode[]) => findPlace(path, modes) !== -1

export const takeLeft = (path: ContentPath, modes: CaptureMode[]): CapturedItem | undefined =>
  left.splice(findPlace(path, modes), 1)[0]?.item
