import { app_infos } from '@/core/page/app-infos.ts'
import { copy } from '@/core/values/copy.ts'

export type PaneType = 'capture' | 'collect' | 'make' | 'publish' | 'notes_todo' | 'chats'

/** An open work area of a project, and what is open in it. */
export interface Pane {
  type: PaneType
  /** Its share of the width in percent. */
  size?: number
  /** What is chosen or open in it; an absent key means nothing. */
  mode?: string
  stopmotion?: string
  focus?: string
  make?: string
  folder?: string
  [key: string]: unknown
}

export const main_types: PaneType[] = ['capture', 'collect', 'make', 'publish']

/** Every type that this instance has, from left to right. */
export const allTypes = (): PaneType[] => [
  ...main_types,
  'notes_todo',
  ...(app_infos.instance_meta.enable_chats === true ? (['chats'] as const) : []),
]

export const offeredTypes = (disabled_panes: string[] = []) =>
  allTypes().filter((type) => !disabled_panes.includes(type))

/** With one more pane in its place; all share the width. Panes without a button come first. */
export function withPane(panes: Pane[], pane: Pane, offered: PaneType[]): Pane[] {
  const next = [...copy(panes), pane]
  next.sort((a, b) => offered.indexOf(a.type) - offered.indexOf(b.type))
  return next.map((pane) => ({ ...pane, size: 100 / next.length }))
}

/** The others keep their sizes. */
export const withoutPane = (panes: Pane[], type: PaneType) => panes.filter((pane) => pane.type !== type)

/** Chooses something in a pane. What is chosen already is closed by choosing it again. */
export function setItem(pane: Pane, key: string, value: unknown) {
  if (!value || pane[key] === value) delete pane[key]
  else pane[key] = value
}
