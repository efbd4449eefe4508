import { useDebounceFn } from '@vueuse/core'
import { ref } from 'vue'
import { codeOf, type ErrorCode } from '#common/errors.ts'
import { inTurn } from '#common/in-turn.ts'
import { closings } from '#common/shared-texts.ts'
import { api } from '@/core/api.ts'
import { refusals_of_password } from '@/core/api/login.ts'
import { followPath, type Followed } from '@/core/folders/follow-path.ts'
import { hub } from '@/core/hub.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { saveBeforeReload } from '@/core/page/late.ts'
import { tellFailure } from '@/core/telling/tell-failure.ts'
import { wait } from '@/core/values/wait.ts'
import { changeMeta } from '@/kit/saving/change-meta.ts'
import { forgetText, keepText, type WaitingText } from '../waiting-texts.ts'

interface Options extends Pick<
  WaitingText,
  'path' | 'known' | 'field' | 'formats' | 'save_format' | 'is_collaborative' | 'source'
> {
  /** The text as it stands in the editor. */
  write: () => string
  /** The text with what others wrote, while that isn't in the editor; nothing when it is. */
  newer: () => string | undefined
  /**
   * Ends the word that somebody composes: phones leave the last one open. Until then others don't have it, and what they
   * write isn't here.
   */
  endWord: () => Promise<void>
  /** Brings what others wrote into the editor, also what they have saved; answers false when it can't for now. */
  takeIn: (theirs: string) => Promise<boolean>
  /** Whether everything that others write is in the editor, and they have all that was written here. */
  isCurrent: () => boolean
  /** Whether nobody shares the text with this editor. */
  isApart: () => boolean
  /** Whether those who share the text lack something that was done here: they would store it without that. */
  isHeldBack: () => boolean
  /** What they had in common with this page before that. */
  agreed: () => Pick<WaitingText, 'agreed' | 'agreed_at'>
  /** The person may not write here any more, or the text is gone: nothing is tried again. */
  onRefused: (code: number) => void
  /** Nothing is left to save after the editor was closed. */
  onClosed: () => void
}

const RESTS_FOR = 2000
const LONGEST_WAIT = 8000
/** Also until a save that has failed is tried again. */
const OTHERS_SAVE_WITHIN = 6000
/** Most breaks mend themselves sooner. */
const FAILURES_TOLD = 4
/** Browsers carry no more for a page that has gone. */
const MOST_SENT_ON_LEAVE = 20_000

/** Why somebody is refused for good, as the code that ends their connection to the others. */
const refusals: Partial<Record<ErrorCode, number>> = {
  not_allowed: closings.not_allowed,
  folder_private: closings.not_allowed,
  folder_is_missing: closings.removed,
  not_found: closings.removed,
  record_too_long: closings.too_long,
}

/**
 * Saves the text of one editor: soon after each change, and again and again until it is stored, also when the editor has
 * left the page. When the page itself goes first, the text waits in the browser.
 */
export class TextSaver {
  readonly status = ref<'rest' | 'saving' | 'saved'>('rest')
  /** The text as it was last known to be stored. */
  known = ''
  /** The same as the editor writes it: old texts come out a little different without anybody's doing. */
  private known_as_written = ''
  private failures = 0
  private is_closed = false
  /** Nothing is stored from here any more. */
  is_over = false
  private readonly id = `${Date.now()} ${Math.random()}`
  /** All words that are typed here are theirs, and the next one gets an editor of their own; nothing for visitors. */
  readonly writer = api.tokenpath.token_path
  /** Visitors may not write here, or not any more. */
  private needs_login = false
  readonly pathNow: Followed
  private readonly letGo = [
    // whoever logs in after somebody else isn't asked about their words
    holdPage(() => this.would_get_lost && (this.is_writer_here || !api.tokenpath.token)),
    saveBeforeReload(() => this.save({ delay: 0 })),
  ]
  private readonly options: Options

  /** To be called at each change that was made here. */
  saveSoon = useDebounceFn(() => this.save(), RESTS_FOR, { maxWait: LONGEST_WAIT })
  /** Others store what they write themselves, unless they went away. */
  saveLater = useDebounceFn(() => this.save(), OTHERS_SAVE_WITHIN)

  constructor(options: Options) {
    this.options = options
    this.pathNow = followPath(options.path, options.known)
    hub.on('socketio.connect', this.goOn)
    window.addEventListener('pagehide', this.leave)
    document.addEventListener('visibilitychange', this.leave)
  }

  /** Where the text is now. */
  get path() {
    return this.pathNow()
  }

  get is_unsaved() {
    if (this.options.isHeldBack()) return true
    const text = this.options.write()
    return text !== this.known && text !== this.known_as_written
  }

  /** Whether something was done here since the last save, or that one has failed. */
  get is_behind() {
    return this.saveSoon.isPending.value || this.status.value === 'saving' || this.failures > 0
  }

  /** Nobody stores the words of somebody else. Visitors may log in, and whose login has ended goes on as a visitor. */
  private get is_writer_here() {
    const { token_path } = api.tokenpath
    return token_path ? !this.writer || this.writer === token_path : !this.needs_login
  }

  private get would_get_lost() {
    const has_trouble = this.status.value === 'saving' || this.failures || this.pathNow.lost()
    const is_sure = this.options.isCurrent() && !has_trouble
    return this.is_unsaved && (!is_sure || this.options.write().length > MOST_SENT_ON_LEAVE)
  }

  /** Takes note of what is stored now, by whomever. */
  learn(stored: string, as_written = stored) {
    this.known = stored
    this.known_as_written = as_written
  }

  /** Resolves when the text is stored, or can't be for now. */
  save({ delay = 300 } = {}): Promise<void> {
    this.saveSoon.cancel()
    return inTurn(this.path, async () => {
      if (this.is_unsaved) await this.tryToStore(delay)
      if (this.is_unsaved) return
      forgetText(this.id)
      if (this.is_closed) this.end()
    })
  }

  /** The line is back: what failed without it says nothing of what comes. */
  private goOn = () => {
    this.failures = 0
    if (this.is_unsaved) void this.save({ delay: 0 })
  }

  private async tryToStore(delay: number) {
    this.status.value = 'saving'
    await wait(delay)
    try {
      await this.store()
      this.failures = 0
      this.status.value = 'saved'
      setTimeout(() => (this.status.value = 'rest'), 300)
    } catch (error) {
      this.status.value = 'rest'
      this.fail(codeOf(error))
    }
  }

  private async store() {
    const { field, write, newer, takeIn, isApart } = this.options
    if (!this.is_writer_here) throw { code: 'no_token_submitted' }
    let shown: string | undefined
    // others write where it is now
    await this.pathNow.found()
    await changeMeta({
      path: this.pathNow.found,
      known: { [field]: this.known },
      isApart,
      change: async (stored) => {
        const theirs = String(stored[field] ?? '')
        if (!(await takeIn(theirs))) throw { code: 'ERR_NETWORK' }
        const text = newer()
        shown = text === undefined ? write() : undefined
        const sent = text ?? shown
        return sent === theirs ? undefined : { [field]: sent }
      },
    })
    // what the editor doesn't show would seem to be removed there
    if (shown !== undefined) this.learn(shown)
  }

  private fail(code: ErrorCode) {
    if (this.is_over) return
    const waits_for_login = !this.is_writer_here || refusals_of_password.includes(code)
    const refusal = waits_for_login ? undefined : refusals[code]
    if (refusal) return this.options.onRefused(refusal)
    // whoever has logged in after the writer isn't told
    const is_told = this.is_writer_here || !api.tokenpath.token
    if (++this.failures === FAILURES_TOLD && is_told) tellFailure({ code }, 'text_isnt_saved_yet')
    this.saveLater()
  }

  /** To be called when somebody writes in the editor, also again. */
  open() {
    this.is_closed = false
  }

  /** To be called when the editor closes. What can't be stored now still will be, also while somebody writes on. */
  close() {
    this.is_closed = true
    return this.save()
  }

  /** Visitors may not write here any more, unless they log in. Whoever was logged in has to come back. */
  waitForLogin() {
    this.needs_login = true
    void this.close()
  }

  /** Gives up what isn't stored. */
  end() {
    this.is_over = true
    this.saveSoon.cancel()
    this.saveLater.cancel()
    for (const letGo of this.letGo) letGo()
    hub.off('socketio.connect', this.goOn)
    window.removeEventListener('pagehide', this.leave)
    document.removeEventListener('visibilitychange', this.leave)
    forgetText(this.id)
    this.options.onClosed()
  }

  /** Leaves what isn't stored to the next page on which its writer is there. */
  private keep() {
    const { field, formats, save_format, is_collaborative, source } = this.options
    const { path, known: stored, writer } = this
    const known = this.pathNow.lost() ?? api.knownFolder(path)
    const now = { path, known, text: this.options.write(), stored, ...this.options.agreed(), writer }
    keepText(this.id, { ...now, field, formats, save_format, is_collaborative, source })
  }

  /** The page goes, or is hidden: tablets end hidden ones without a word. */
  private leave = async ({ type }: Event) => {
    if (type !== 'pagehide' && document.visibilityState === 'visible') return
    await this.options.endWord()
    if (!this.is_unsaved) return
    if (this.would_get_lost) this.keep()
    const { field, write, isCurrent, isApart } = this.options
    const known = isCurrent() ? {} : { [field]: this.known }
    const change = { path: this.path, new_meta: { [field]: write() }, known, is_apart: isApart() }
    if (this.is_writer_here && !this.pathNow.lost()) api.updateMetaOnLeave(change)
  }
}
