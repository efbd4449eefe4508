import { nextTick, onBeforeUnmount, ref, shallowRef, watch, type Ref } from 'vue'
import { codeOf } from '#common/errors.ts'
import { parentPath } from '#common/paths.ts'
import { closings } from '#common/shared-texts.ts'
import { api } from '@/core/api.ts'
import { hub, onHub } from '@/core/hub.ts'
import { countInHand } from '@/core/page/in-hand.ts'
import { loadLate, part_is_missing } from '@/core/page/late.ts'
import { explain } from '@/core/telling/explain.ts'
import { tellRefusal } from '@/core/telling/refused-texts.ts'
import { toast } from '@/core/telling/toasts.ts'
import type { Session, SessionOptions } from './editor/session.ts'

interface Options {
  can_edit: () => boolean
  path: () => string | undefined
  /** The text as it is stored. */
  content: () => string
  /** An empty element of the page, in which the editor is made. */
  host: Ref<HTMLElement | undefined>
  session: () => Omit<SessionOptions, 'text' | 'stored' | 'onLocked' | 'onRefused'>
  onBegin: (session: Session) => void
  onEnd: () => void
}

/** Leads a text from being read to being edited and back. */
export function useEditing({ can_edit, path, content, host, ...options }: Options) {
  const phase = ref<'reading' | 'opening' | 'editing' | 'ending'>('reading')
  /** What is read here: the stored text, or the one written here as long as it could not be saved. */
  const text = ref(content())
  const session = shallowRef<Session>()
  /** Also after its end: while its words still wait to be stored, whoever writes on does so in the same editor. */
  let last: Session | undefined
  let is_wanted = false

  async function enableEditor() {
    if (phase.value !== 'reading' || !can_edit()) return
    phase.value = 'opening'
    was_listed = isListed()
    is_wanted = true
    try {
      const opened = await open()
      if (opened && is_wanted) return await begin(opened)
    } catch (reason) {
      if (is_wanted) tellWhy(reason)
    }
    is_wanted = false
    void session.value?.end()
    close()
  }

  async function open() {
    const { createSession } = await loadLate(() => import('./editor/session.ts'))
    if (!is_wanted || !host.value) return
    if (last?.isWaiting()) last.returnTo(host.value)
    else
      last = createSession(host.value, {
        ...options.session(),
        text: text.value,
        stored: content(),
        onLocked: askFor,
        onRefused: (code) => endRefused(opened, code),
      })
    const opened = (session.value = last)
    await opened.join()
    return opened
  }

  /** Nothing when its folder isn't held here. */
  function isListed() {
    const folder = api.store[parentPath(path() ?? '')]
    return Array.isArray(folder) ? undefined : folder?.$files?.some(({ $path }) => $path === path())
  }
  let was_listed: boolean | undefined

  async function begin(opened: Session) {
    phase.value = 'editing'
    await nextTick()
    opened.begin()
    options.onBegin(opened)
  }

  async function disableEditor() {
    is_wanted = false
    if (phase.value !== 'editing') return
    phase.value = 'ending'
    const ended = session.value!
    await ended.end()
    if (session.value !== ended) return
    text.value = ended.write()
    options.onEnd()
    await nextTick()
    close()
  }

  function close() {
    session.value?.remove()
    session.value = undefined
    phase.value = 'reading'
  }

  /** Nothing more is taken from here. What was written stays on the screen, unless the text was removed. */
  function endRefused(refused: Session, code: number) {
    refused.rest()
    if (askFor(code)) refused.waitForLogin()
    else {
      tellRefusal({ code, path: path() ?? '', unstored: refused.unstored() })
      refused.abandon()
    }
    if (session.value !== refused) return
    options.onEnd()
    text.value = code === closings.removed ? content() : refused.write()
    close()
  }

  /** Asks for what the server wants to know before somebody may write; answers whether it is that. */
  function askFor(code: unknown) {
    if (code === closings.password_missing) hub.emit('app.prompt_general_password')
    else if (code === closings.login_ended) api.endLogin()
    else if (code === closings.not_allowed && !api.tokenpath.token) hub.emit('app.account_needed')
    else return false
    return true
  }

  /** Why an editor doesn't open. */
  function tellWhy(reason: unknown) {
    if (askFor(reason) || codeOf(reason) === part_is_missing) return
    if (typeof reason === 'number') return tellRefusal({ code: reason, path: path() ?? '', unstored: '' })
    console.error(reason)
    toast.error(explain(codeOf(reason)))
  }

  async function startWriting() {
    await enableEditor()
    if (phase.value === 'editing') session.value!.focusEnd()
  }

  onHub(`media.enableEditor.${path() ?? ''}`, startWriting)
  onHub(`media.disableEditor.${path() ?? ''}`, () => disableEditor())
  watch(can_edit, (may) => {
    if (may) return
    if (phase.value === 'opening') tellWhy(closings.not_allowed)
    disableEditor()
  })
  // the page may stay for a photo: whoever logs in after somebody else gets an editor of their own
  watch(
    () => api.tokenpath.token_path,
    (person) => {
      if (!person || !last || last.isOwn()) return
      last.rest()
      if (last.hasUnstored()) last.waitForLogin()
      else last.abandon()
      if (session.value) options.onEnd()
      last = undefined
      is_wanted = false
      text.value = content()
      close()
    },
  )
  watch(content, (stored) => {
    if (session.value) session.value.follow(stored)
    // Also while the editor is still loading: it would take the former text for words of its own, and those of others away.
    else text.value = stored
  })
  countInHand(() => phase.value === 'editing')
  onBeforeUnmount(() => {
    is_wanted = false
    if (phase.value !== 'opening' && phase.value !== 'editing') return
    // the screen may hear of a removal before the editor does
    if (was_listed && isListed() === false)
      tellRefusal({ code: closings.removed, path: path() ?? '', unstored: '' })
    if (phase.value === 'opening') return void session.value?.end()
    phase.value = 'ending'
    session.value!.end()
    options.onEnd()
    session.value!.remove()
  })

  return { phase, text, session, enableEditor, disableEditor, startWriting }
}
