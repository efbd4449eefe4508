import { Delta, type Op } from 'quill'
import { computed } from 'vue'
import { inTurn } from '#common/in-turn.ts'
import type { KnownFolder } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { sharedTextId } from '#common/shared-texts.ts'
import { api, http } from '@/core/api.ts'
import { getRandomString } from '@/core/values/strings.ts'
import { wait } from '@/core/values/wait.ts'
import { readNow } from '@/kit/saving/change-meta.ts'
import type { SaveFormat } from '../stored-markup.ts'
import type { TextField } from '../waiting-texts.ts'
import { createEditor } from './create-editor.ts'
import type { EnterHandler } from './keys.ts'
import { changeBetween, mergeTexts } from './merge-texts.ts'
import { LOAD, SharedText } from './shared-text.ts'
import { TextSaver } from './text-saver.ts'

export interface SessionOptions {
  /** What the editor begins with; it differs from what is `stored` when an earlier save has failed. */
  text: string
  stored: string
  /** What a former page had in common with the others before it wrote what they lack. */
  agreed?: Op[]
  agreed_at?: number | null
  /** The editor of that page. */
  source?: string
  path?: ContentPath
  /** The folder that is meant there, where another page has read it. */
  known?: KnownFolder
  field: TextField
  sharedb_id?: string
  is_collaborative: boolean
  formats?: string[]
  label?: string
  placeholder: string
  save_format: SaveFormat
  onEnter?: EnterHandler
  pickEmoji: () => void
  /** Each change of the text, by whomever. */
  onInput: (text: string) => void
  /** The new text, when there is no path to save it at. */
  onSave: (text: string) => void
  /** A login or a password is missing. The text goes on when it is there. */
  onLocked: (code: number) => void
  /** Nothing more is taken from here. */
  onRefused: (code: number) => void
}

/** One text while it is edited here: its editor, its saves, and what others write in it meanwhile. */
export function createSession(host: HTMLElement, options: SessionOptions) {
  const { path, field, source = getRandomString(8) } = options
  const editor = createEditor(host, { ...options, onMarkup: () => saver?.saveSoon() })
  const { quill } = editor
  editor.load(options.text)
  quill.history.clear()

  /** Without a path: the text that the editor's user knows. */
  let known = options.text === options.stored ? editor.write() : options.stored
  const saver: TextSaver | undefined =
    path === undefined
      ? undefined
      : new TextSaver({
          ...options,
          path,
          source,
          write: editor.write,
          newer: () => shared?.newer && editor.writeAs(shared.newer),
          endWord,
          takeIn,
          isCurrent: () => shared?.is_current ?? false,
          isApart: () => !shared || shared.is_over,
          isHeldBack: () => shared?.is_held_back ?? false,
          agreed: () => ({ agreed: shared?.agreed?.ops, agreed_at: shared?.agreed_at }),
          onClosed: () => shared?.close(),
        })
  saver?.learn(options.stored, known)

  async function endWord() {
    if (!quill.composition.isComposing) return
    quill.root.blur()
    // the editor takes the word in a moment later, and whoever comes back goes on behind it
    await undefined
    quill.selection.update('silent')
    quill.root.focus()
  }

  const idNow = () => options.sharedb_id || (saver && field === '$content' ? sharedTextId(saver.path) : '')
  const shared: SharedText | undefined =
    options.is_collaborative && idNow()
      ? new SharedText(quill, {
          source,
          id: idNow,
          open: (id, by_requests) => api.openSharedText(id, by_requests, saver?.pathNow.lost()),
          login: () => http.authorization(),
          isOnline: () => api.connected,
          known: () => (hasOwnWords() ? editor.read(saver?.known ?? known) : quill.getContents()),
          readStored,
          onChange: () => saver?.saveSoon(),
          onReceived: () => saver?.saveLater(),
          store: async () => saver?.save({ delay: 0 }),
          onLocked: options.onLocked,
          onRefused: options.onRefused,
        })
      : undefined

  if (shared && options.agreed)
    Object.assign(shared, { agreed: new Delta(options.agreed), agreed_at: options.agreed_at })

  const hasOwnWords = () => (saver ? saver.is_unsaved : editor.write() !== known)

  const readText = async () => String((await readNow(await saver!.pathNow.found()))[field] ?? '')

  async function readStored() {
    if (!saver) return undefined
    const theirs = await readText()
    return theirs === saver.known ? undefined : editor.read(theirs)
  }

  /**
   * Keeps what was typed here beside what others have saved. Those who share the text bring their words themselves, and
   * would overwrite what they don't get from here: whose login had ended joins them again.
   */
  async function takeIn(theirs: string) {
    if (!saver!.is_over) await shared?.start().catch(() => {})
    if (shared && !shared.is_over)
      return (await shared.settle()) && (theirs === saver!.known || shared.isInTouch())
    mergeIn(theirs)
    return true
  }

  function mergeIn(theirs: string) {
    if (theirs === saver!.known) return
    const mine = quill.getContents()
    const both = mergeTexts({ before: editor.read(saver!.known), mine, theirs: editor.read(theirs) })
    saver!.learn(theirs)
    quill.updateContents(changeBetween(mine, both), 'api')
  }

  /** In turn with what is saved here: an older text would take newer words away. */
  const catchUp = () =>
    inTurn(saver!.path, async () => {
      mergeIn(await readText())
    }).catch(() => {})

  function handOver() {
    const text = editor.write()
    if (text === known) return
    known = text
    options.onSave(text)
  }

  const tell = () => options.onInput(editor.write())

  return {
    ...editor,
    status: computed(() => saver?.status.value ?? 'rest'),

    /** Resolves once the text of those who edit it already is here. */
    join() {
      saver?.open()
      return shared?.start()
    },

    begin() {
      quill.enable()
      editor.takeFocus()
      quill.on('text-change', tell)
      // Words whose earlier save has failed may be with the others already, so that no change tells of them.
      if (options.text !== options.stored) saver?.saveSoon()
    },

    async save() {
      if (saver) return saver.save()
      await wait(300)
      handOver()
    },

    /** Resolves when the last words are stored, which the page need not wait for. */
    async end() {
      editor.rest()
      if (saver) await saver.close()
      else {
        handOver()
        await shared?.settle()
        shared?.close()
      }
      quill.off('text-change', tell)
    },

    /** What was written here and isn't stored, as plain text. */
    unstored: () => (saver?.is_unsaved ? quill.getText() : ''),

    /** Whether what was written here still waits for the line, or for its writer's login. */
    isWaiting: () => saver !== undefined && !saver.is_over,

    /** Whether its writer is still the one who is logged in. */
    isOwn: () => !saver || saver.writer === api.tokenpath.token_path,

    /** Whether something that was written here isn't stored. What friends write is theirs to store. */
    hasUnstored: () => saver !== undefined && !saver.is_over && (shared ? saver.is_behind : saver.is_unsaved),

    /** Ends without a save, or gives up one that still waits for the server. */
    abandon() {
      shared?.close()
      saver?.end()
      quill.off('text-change', tell)
    },

    /** Ends with words that are stored as soon as their writer has logged in. */
    waitForLogin() {
      shared?.pause()
      saver?.waitForLogin()
      quill.off('text-change', tell)
    },

    /** The stored text has changed. While others write in the editor too, it has their words before they are stored. */
    async follow(stored: string) {
      if (!saver) {
        if (stored !== editor.write()) {
          // Whoever is typing goes on behind what came in at their cursor.
          const cursor = quill.hasFocus() && quill.getSelection()
          const change = changeBetween(quill.getContents(), editor.read(stored))
          quill.updateContents(change, LOAD)
          if (cursor) quill.setSelection(change.transformPosition(cursor.index), 0, 'silent')
        }
        known = editor.write()
      } else if (shared) {
        if ((await shared.isInTouch()) && !shared.newer) saver.learn(stored)
      } else if (stored !== saver.known) catchUp()
    },

    /** The text as it stands is stored first, to be among the versions. What anybody writes meanwhile stays. */
    async restoreVersion(text: string) {
      const replaced = quill.getContents()
      await saver!.save({ delay: 0 })
      const written_since = changeBetween(replaced, quill.getContents())
      const change = changeBetween(replaced, editor.read(text))
      quill.updateContents(written_since.transform(change, true), 'user')
    },

    /** The cursor was in the text before a dialog or a button took the focus. */
    insertAtCursor(text: string) {
      quill.focus()
      const { index } = quill.selection.savedRange
      quill.insertText(index, text, 'user')
      quill.setSelection(index + text.length, 0, 'silent')
    },
  }
}

export type Session = ReturnType<typeof createSession>
