/*
 * Decides how a tag looks and which icon goes with a click on it. `lookOfTag` picks from two
 * tables of looks and falls back to the plain one, so it has an answer for unknown tags too.
 */
import type { IconName } from '@/core/icon-names.ts'

interface TagLook {
  icon?: IconName
  background: string
  color?: string
}

const plain: TagLook = { background: 'var(--c-gris_clair)' }

const looks: Record<string, TagLook | undefined> = {
  target_audience: { icon: 'people-fill', background: 'var(--c-gris_fonce)', color: 'white' },
  level: { icon: 'puzzle', background: 'var(--c-rouge_clair)' },
  disciplines: { icon: 'book', background: 'var(--c-rouge_clair)' },
  keywords: { icon: 'tag', background: 'var(--c-orange_clair)' },
  machines: { icon: 'gear-wide-connected', background: 'var(--c-bleuvert_clair)' },
  materials: { icon: 'bricks', background: 'var(--c-bleumarine_clair)' },
  accountgroup: { ...plain, icon: 'diagram-2', color: 'var(--c-bleumarine_fonce)' },
}

/**
 * Keyed by the tag itself, while `looks` goes by its type: `lookOfTag('status', 'finished')` gives
 * the check mark, and `lookOfTag('status', 'draft')` the plain look.
 */
const status_looks: Record<string, TagLook | undefined> = {
  finished: { icon: 'check-circle-fill', background: 'var(--c-bleuvert)' },
  private: { icon: 'file-lock2-fill', background: 'var(--c-noir)', color: 'white' },
}

export function lookOfTag(tag_type = '', tag = ''): TagLook {
  return (tag_type === 'status' ? status_looks[tag] : looks[tag_type]) ?? plain
}

/** What a click on a tag does: `active` and no mode leave that to whoever shows the tag. */
export type TagMode = 'select' | 'add' | 'remove' | 'disable' | 'inactive' | 'active'

/**
 * `inactive` and `active` have no icon; `as const` with `keyof` keeps them out of `ModeWithIcon`.
 */
export const mode_icons = {
  select: 'box-arrow-in-right',
  add: 'plus-circle',
  remove: 'x-circle',
  disable: 'x-circle-fill',
} as const

export type ModeWithIcon = keyof typeof mode_icons
