/*
 * Lists the kinds of publication that can be chosen for a new one, each with the value that is
 * stored, the message that names it and the paths of its icon. It is constant data without any
 * logic, and the array's order is the order on screen.
 */
import type { MessageKey } from '@/core/i18n/index.ts'
import type { Template } from '#common/publications.ts'

/**
 * The type of `key` keeps out kinds that don't exist, but nothing asks for an entry per kind:
 * `story` has none and so isn't offered here.
 */
export interface TemplateOption {
  /** What is stored. */
  key: Template
  /**
   * Names a message and isn't the text itself, so it has to be translated where it is shown.
   */
  label: MessageKey
  /** Path data in a square of 120 units. */
  icon: { pages: string; frames: string; lines?: string }
  disabled?: boolean
}

/** What a new publication can be, in the order in which it is offered. */
export const template_options: readonly TemplateOption[] = [
  {
    key: 'page_by_page',
    label: 'page_by_page',
    icon: {
      pages: 'M27 13h66v94H27z',
      frames: 'M35 23h23v24H35zM62 23h23v24H62zM35 52h50v24H35z',
      lines: 'M35 83h50M35 90h50M35 97h28',
    },
  },
  {
    key: 'story_with_sections',
    label: 'story_with_sections',
    icon: {
      pages: 'M36 4h48v112H36z',
      frames: 'M43 13h34v22H43zM43 62h34v22H43z',
      lines: 'M43 42h34M43 49h34M43 56h20M43 91h34M43 98h34M43 105h24',
    },
  },
  {
    key: 'cartography',
    label: 'cartography',
    icon: {
      pages: 'M60 12c18 0 33 14 33 32 0 23-33 64-33 64S27 67 27 44c0-18 15-32 33-32z',
      frames: 'M60 32a12 12 0 1 1 0 24 12 12 0 0 1 0-24z',
    },
  },
  {
    key: 'edition',
    label: 'edition',
    icon: {
      pages: 'M24 12h33v45H24zM63 12h33v45H63zM24 63h33v45H24zM63 63h33v45H63z',
      frames: 'M30 18h21v16H30zM69 35h21v16H69zM69 69h21v33H69z',
      lines: 'M30 41h21M30 48h14M69 20h21M69 27h21M30 72h21M30 79h21M30 86h21M30 93h14',
    },
  },
]
