import type { Op } from 'quill'
import type { KnownFolder } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { loadLate } from '@/core/page/late.ts'
import { tellRefusal } from '@/core/telling/refused-texts.ts'
import type { SaveFormat } from './stored-markup.ts'

/** What the editors that save by themselves write. */
const text_fields = ['$content', 'caption', '$credits'] as const
export type TextField = (typeof text_fields)[number]

/** A text whose page went before it could be stored. It waits in this browser for its writer. */
export interface WaitingText {
  path: ContentPath
  /** Its folder as its page knew it: another may have the path when the next page comes. */
  known?: KnownFolder
  field: TextField
  formats?: string[]
  save_format: SaveFormat
  is_collaborative: boolean
  text: string
  /** What the writer last knew to be stored. */
  stored: string
  /** What the others last had of it, where they lack something. */
  agreed?: Op[]
  /** The version of their document then. */
  agreed_at?: number | null
  /** The editor in which it was written: what both its page and the next one bring counts once. */
  source?: string
  writer: ContentPath
}

const mark = 'waiting text '

export function keepText(id: string, text: WaitingText) {
  try {
    localStorage.setItem(mark + id, JSON.stringify(text))
  } catch (error) {
    console.error('This browser keeps no text:', error)
  }
}
export const forgetText = (id: string) => localStorage.removeItem(mark + id)

/** Each goes on in an editor of its own, which nobody sees, and which keeps it again should this page go, too. */
export async function storeWaitingTexts() {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(mark))
  if (!keys.length) return
  const { createSession } = await loadLate(() => import('./editor/session.ts'))
  for (const key of keys) {
    const text: WaitingText | null = JSON.parse(localStorage.getItem(key) ?? 'null')
    if (!text || text.writer !== api.tokenpath.token_path) continue
    // whoever had the tablet before may have left anything there, also a new password for the next one's account
    if (!text_fields.includes(text.field)) continue
    localStorage.removeItem(key)
    const nothing = () => {}
    const refuse = (code: number) => {
      tellRefusal({ code, path: text.path, unstored: session.unstored() })
      session.abandon()
    }
    const session = createSession(document.createElement('div'), {
      ...text,
      // another text's, which its writer alone may read, would be stored here for everybody
      sharedb_id: undefined,
      placeholder: '',
      pickEmoji: nothing,
      onInput: nothing,
      onSave: nothing,
      onLocked: nothing,
      onRefused: refuse,
    })
    await Promise.resolve(session.join()).catch(nothing)
    await session.end()
  }
}
