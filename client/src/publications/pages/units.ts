/*
 * Converts between stored lengths, pixels for screens and millimetres otherwise, and the pixels
 * they are drawn in; both ways round, so a round trip may differ slightly.
 */
import type { PublicationRecord } from '#common/publications.ts'
import { root } from '@/core/root.ts'
import { roundToDec } from '@/core/values/lists.ts'

type LayoutMode = PublicationRecord['layout_mode']

/** Pixels for each unit of a page. */
export const magnificationOf = (layout_mode: LayoutMode) =>
  layout_mode === 'screen' ? 1 : root.page_magnification

export const unitOf = (layout_mode: LayoutMode) => (layout_mode === 'screen' ? 'px' : 'mm')

/**
 * A length that isn't stored counts as 0.
 */
export const toPixels = (length: number | undefined, magnification: number) =>
  roundToDec((length ?? 0) * magnification)

export const toUnits = (pixels: number, magnification: number) => roundToDec(pixels / magnification)
