import { ref } from 'vue'
import { codeOf, type ErrorCode } from '#common/errors.ts'
import { inTurn } from '#common/in-turn.ts'
import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub, type HubEvents } from '@/core/hub.ts'
import { saveBeforeReload } from '@/core/page/late.ts'
import { tellFailure } from '@/core/telling/tell-failure.ts'
import { wait } from '@/core/values/wait.ts'
import { changeMeta, readNow } from '@/kit/saving/change-meta.ts'

interface Options {
  path: ContentPath
  field: string
  /** The text as it stands in the editor. */
  write: () => string
  /** Brings what others wrote into the editor, also what they have saved; answers false when it can't for now. */
  takeIn: (theirs: string) => Promise<boolean>
  /** Whether everything that others write is in the editor already. */
  isCurrent: () => boolean
  /** The file or folder was removed, and with it the text. */
  isGone: () => boolean
  /** Nothing is left to save after the editor was closed. */
  onClosed: () => void
}

const AUTOSAVE_AFTER = 2000
const SAVE_FOR_OTHERS_AFTER = 6000
const TRY_AGAIN_AFTER = 5000
/** Who refuses once refuses again. */
const final_refusals: ErrorCode[] = ['not_allowed', 'folder_is_missing', 'not_found']
/** Saves the text of one editor, and goes on trying when that is gone from the page: nothing typed gets lost. */
export class TextSaver {
  readonly status = ref<'rest' | 'saving' | 'saved'>('rest')
  /** The text as it was last known to be stored. */
  known = ''
  /** The same as the editor writes it: old texts come out a little different without anybody's doing. */
  private known_as_written = ''
  private timer?: ReturnType<typeof setTimeout>
  private timer_for_others?: ReturnType<typeof setTimeout>
  private has_failed = false
  private is_closed = false
  private readonly stopSaving = saveBeforeReload(() => this.save({ delay: 0 }))
  private readonly options: Options
  /** Where the text is now. */
  path: ContentPath

  constructor(options: Options) {
    this.options = options
    this.path = options.path
    hub.on('folder.removed', this.goAlong)
    window.addEventListener('pagehide', this.sendLastWords)
    window.addEventListener('beforeunload', this.holdBack)
    document.addEventListener('visibilitychange', this.saveWhenHidden)
  }

  /** Takes note of what is stored now, by whomever. */
  learn(stored: string, as_written = stored) {
    this.known = stored
    this.known_as_written = as_written
  }

  get is_unsaved() {
    const text = this.options.write()
    return text !== this.known && text !== this.known_as_written && !this.options.isGone()
  }

  saveSoon() {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.save(), AUTOSAVE_AFTER)
  }

  /** Others store what they write themselves, unless they may not any more, or went away. */
  saveForOthers() {
    clearTimeout(this.timer_for_others)
    this.timer_for_others = setTimeout(() => this.is_unsaved && this.save(), SAVE_FOR_OTHERS_AFTER)
  }

  /** Resolves when the text is stored or can't be for now. */
  save({ delay = 300 } = {}): Promise<void> {
    clearTimeout(this.timer)
    this.status.value = 'saving'
    return inTurn(this.path, async () => {
      await wait(delay)
      try {
        const is_saved = this.is_unsaved && (await this.store())
        this.status.value = is_saved ? 'saved' : 'rest'
        if (is_saved) setTimeout(() => (this.status.value = 'rest'), 300)
        this.has_failed = false
      } catch (error) {
        this.status.value = 'rest'
        this.fail(codeOf(error))
      }
      if (this.is_closed) this.close()
    })
  }

  /** To be called after the last save. */
  close() {
    this.is_closed = true
    if (this.has_failed) return
    clearTimeout(this.timer)
    clearTimeout(this.timer_for_others)
    this.stopSaving()
    hub.off('folder.removed', this.goAlong)
    window.removeEventListener('pagehide', this.sendLastWords)
    window.removeEventListener('beforeunload', this.holdBack)
    document.removeEventListener('visibilitychange', this.saveWhenHidden)
    this.options.onClosed()
  }

  /** Tries no more until the page is loaded again, perhaps after a login. */
  wait() {
    this.has_failed = true
    this.close()
  }

  /** Gives up what is not saved. */
  abandon() {
    this.has_failed = false
    this.close()
  }

  private async store() {
    const { field, write, takeIn } = this.options
    let sent = ''
    await changeMeta({
      path: this.path,
      known: { [field]: this.known },
      change: async (stored) => {
        const theirs = String(stored[field] ?? '')
        if (!(await takeIn(theirs))) throw new Error('Others who write in this text can not be reached')
        sent = write()
        return sent === theirs ? undefined : { [field]: sent }
      },
    })
    this.learn(sent)
    return true
  }

  private fail(code: ErrorCode) {
    const is_final = final_refusals.includes(code)
    if (!this.has_failed && code !== 'not_allowed') tellFailure({ code })
    this.has_failed = !is_final
    if (this.has_failed) this.timer = setTimeout(() => this.save(), TRY_AGAIN_AFTER)
  }

  /** Whoever asks at the old place hears of a move. */
  async findPlace() {
    await readNow(this.path).catch(() => {})
  }

  /** The text went elsewhere with its project: its last words follow. */
  private goAlong = ({ path, moved_to }: HubEvents['folder.removed']) => {
    if (!moved_to || !isWithin(this.path, path)) return
    this.path = movedAlong(this.path, path, moved_to)
    if (this.is_unsaved) this.save({ delay: 0 })
  }

  private sendLastWords = () => {
    if (!this.is_unsaved) return true
    const { field, write, isCurrent } = this.options
    const known = isCurrent() ? {} : { [field]: this.known }
    return api.updateMetaOnLeave({ path: this.path, new_meta: { [field]: write() }, known })
  }

  /** Phones end hidden pages without a word. */
  private saveWhenHidden = () => {
    if (document.visibilityState === 'hidden' && this.is_unsaved) this.save({ delay: 0 })
  }

  /** While the browser asks whether to leave, long texts have the time to be sent. */
  private holdBack = (event: BeforeUnloadEvent) => {
    const is_safe = this.sendLastWords()
    if (!is_safe || (this.has_failed && this.is_unsaved)) event.preventDefault()
  }
}
