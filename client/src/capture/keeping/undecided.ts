import { shallowReactive } from 'vue'
import type { ContentPath } from '#common/records.ts'
import type { Followed } from '@/core/folders/follow-path.ts'
import { t } from '@/core/i18n/index.ts'
import { keepPage } from '@/core/page/hold-page.ts'
import { canLoggedinContributeToFolder, getFromCache, isOwn } from '@/core/rights.ts'
import { toast } from '@/core/telling/toasts.ts'
import type { CaptureMode } from '../modes.ts'
import type { CapturedItem } from './captured-item.ts'

/** Captures that are neither saved nor dropped. */
const undecided = new Map<CapturedItem, { release: () => void; since: number }>()

export const awaitDecision = (item: CapturedItem) =>
  undecided.set(item, { release: keepPage(), since: Date.now() })

export const takenAt = (item: CapturedItem) => undecided.get(item)?.since

export function settle(item: CapturedItem) {
  undecided.get(item)?.release()
  undecided.delete(item)
}

/** Those that were saved without a line, and are on their way as soon as it is back. */
export const waiting = shallowReactive(new Set<CapturedItem>())

/** Those whose capture view has closed. They stay with the page until the next view of their project takes them. */
const left = shallowReactive<{ pathNow: Followed; item: CapturedItem; has_no_place: boolean }[]>([])

export function leave(pathNow: Followed, item: CapturedItem) {
  const folder = getFromCache(pathNow())
  const has_no_place = folder ? !canLoggedinContributeToFolder({ folder }) : pathNow.isGone()
  left.push({ pathNow, item, has_no_place })
  if (has_no_place) toast.error(t('capture_has_no_place'), { delay: 8000 })
}

/**
 * What was captured where its maker could no longer work, or what has gone since, is offered in every other project, but
 * to nobody who logs in after them.
 */
const findPlace = (path: ContentPath, modes: CaptureMode[]) =>
  left.findIndex(
    ({ pathNow, item, has_no_place }) =>
      modes.includes(item.mode) &&
      (pathNow() === path || ((has_no_place || pathNow.isGone()) && isOwn(item))),
  )

export const isLeft = (path: ContentPath, modes: CaptureMode[]) => findPlace(path, modes) !== -1

export const takeLeft = (path: ContentPath, modes: CaptureMode[]): CapturedItem | undefined =>
  left.splice(findPlace(path, modes), 1)[0]?.item
