import { shallowReactive } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import type { Followed } from '@/core/folders/follow-path.ts'
import { t } from '@/core/i18n/index.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { canLoggedinContributeToFolder, getFromCache } from '@/core/rights.ts'
import { toast } from '@/core/telling/toasts.ts'
import type { CaptureMode } from '../modes.ts'
import type { CapturedItem } from './captured-item.ts'

let held = 0

/** Keeps the page until a capture is safe, also when somebody logs in or out: that would load it again. */
export function holdCapture() {
  held++
  const letPageGo = holdPage()
  return () => {
    held--
    letPageGo()
  }
}

/** Whether a capture would go with the page. Not every browser asks before it leaves one. */
export const hasCaptures = () => held > 0

/** Captures that are neither saved nor dropped. */
const undecided = new Map<CapturedItem, { release: () => void; since: number }>()

export const awaitDecision = (item: CapturedItem) =>
  undecided.set(item, { release: holdCapture(), since: Date.now() })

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
      (pathNow() === path ||
        ((has_no_place || pathNow.isGone()) && (!item.by || item.by === api.tokenpath.token_path))),
  )

export const isLeft = (path: ContentPath, modes: CaptureMode[]) => findPlace(path, modes) !== -1

export const takeLeft = (path: ContentPath, modes: CaptureMode[]): CapturedItem | undefined =>
  left.splice(findPlace(path, modes), 1)[0]?.item
