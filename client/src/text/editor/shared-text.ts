import Quill, { Delta, type EmitterSource, type Op, type Range } from 'quill'
import { Connection, types } from 'sharedb/lib/client'
import type { Doc } from 'sharedb/lib/sharedb'
import { codeOf, type ErrorCode } from '#common/errors.ts'
import { closings, richText, shared_texts, store_now, type Change } from '#common/shared-texts.ts'
import { refusals_of_token } from '@/core/api/login.ts'
import { hub } from '@/core/hub.ts'
import { wait } from '@/core/values/wait.ts'
import { changeBetween, hasAll, mergeTexts } from './merge-texts.ts'

const type = richText(Delta)
types.register(type)

/** What loading a text is to the editor: neither typed here nor told by others. */
export const LOAD = 'load' as EmitterSource

interface Options {
  /** Marks what is written here, also when another page brings it. */
  source: string
  /** It changes when the text goes elsewhere with its folder. */
  id: () => string
  open: (id: string, by_requests: boolean) => WebSocket
  /** The login that counts now, and the password of the place. */
  login: () => string
  /** Whether the page hears from the server: without, a web socket that fails says nothing of the network. */
  isOnline: () => boolean
  /** The text that was last known to be stored, from which all have started. */
  known: () => Delta
  /** The text as it is stored now; nothing when that is the known one. Who asks hears of a move of its folder. */
  readStored: () => Promise<Delta | undefined>
  /** Somebody typed here. */
  onChange: () => void
  /** Somebody else typed. */
  onReceived: () => void
  /** Stores what is written here and isn't stored yet; resolves when that is done or can't be for now. */
  store: () => Promise<unknown>
  /** Somebody has to log in again, or to give the password of the instance. The text goes on when they did. */
  onLocked: (code: number) => void
  /** The connection ended for good while the text was being edited. */
  onRefused: (code: number) => void
}

const PATIENCE = 4000
const LONGEST_OPENING = 10_000
const WAIT_FOR_OTHERS = 2000
const longest_pause = 5000
/** Each document of a text begins at a version of its own, far away from those of all others. */
const most_changes = 1_000_000
const MOST_SILENCES = 2
/** Who was away may get thousands of letters one by one: the editor takes in at once what comes within this time. */
const CATCH_UP_IN = 30
/** Whoever is sent away with one of these would be sent away again. */
const final: number[] = [closings.not_allowed, closings.removed, closings.too_long]
const locked: number[] = [closings.password_missing, closings.login_ended]
const no_answer: (ErrorCode | undefined)[] = ['ERR_NETWORK', 'ERR_BAD_RESPONSE']

/** What the types of connections and documents don't tell. */
type Link = Connection & { bindToSocket(socket: WebSocket): void }
const done = (ask: (answer: (error?: unknown) => void) => void) =>
  new Promise<void>((resolve, reject) => ask((error) => (error ? reject(error) : resolve())))

/**
 * Keeps an editor and the document that it shares with other editors the same, through lost connections and restarts
 * of the server.
 */
export class SharedText {
  /** Nothing comes from others: not yet, or not any more. */
  is_over = true
  private id = ''
  private link?: Link
  /** Set while the editor follows it. */
  private doc?: Doc
  private socket?: WebSocket
  private pauses = 0
  /** How often in a row others did not answer, though the connection seems open. */
  private silences = 0
  /** No web socket got through last time, as behind some proxies. */
  private by_requests = false
  /** Told by others, and not yet in the editor: no change may disturb somebody who composes a character or a word. */
  private held = new Delta()
  private held_by = ''
  private timer?: ReturnType<typeof setTimeout>
  /** As the text was before the first change that the others don't have yet; nothing when they have them all. */
  agreed?: Delta
  /** The version that the document had then. */
  agreed_at?: number | null
  /** How many changes were made here, and how many of them the others have. */
  private typed = 0
  private told = 0
  /** Behind the last letter that was typed here. */
  private typed_to = -1
  private started?: { resolve: () => void; reject: (reason: unknown) => void }
  private readonly quill: Quill
  private readonly options: Options
  private readonly source: string

  constructor(quill: Quill, options: Options) {
    this.quill = quill
    this.options = options
    this.source = options.source
    quill.on('text-change', this.send)
    // what others wrote has waited for the end of the word
    quill.on(Quill.events.COMPOSITION_END, this.takeInSoon)
  }

  /**
   * Resolves once the editor shows what everybody writes, or when no answer comes: whoever has no line writes all the
   * same, and joins the others later. Fails with a code when the person may not write.
   */
  async start() {
    if (!this.is_over) return
    this.is_over = false
    const started = new Promise<void>((resolve, reject) => (this.started = { resolve, reject }))
    const timer = setTimeout(() => this.started?.resolve(), PATIENCE)
    this.connect()
    if (this.doc) this.started?.resolve()
    try {
      await started
      this.quill.history.clear()
    } catch (code) {
      this.close()
      throw code
    } finally {
      this.started = undefined
      clearTimeout(timer)
    }
  }

  /** Whether all that others wrote is here, and what was typed here is with them. */
  get is_current() {
    this.takeIn()
    return Boolean(this.doc?.subscribed && !this.agreed && !this.held.length())
  }

  /** The text with what others wrote while somebody composes a word here: their words wait for its end. */
  get newer(): Delta | undefined {
    return !this.is_over && this.doc && this.held.length() ? new Delta(this.doc.data) : undefined
  }

  /** Whether the others lack something that was done here. */
  get is_held_back() {
    return !this.is_over && this.agreed !== undefined
  }

  /**
   * Waits until the others have what was typed here until now, two seconds at most; answers whether it is so. On a slow
   * line they never have the last letters of somebody who writes without a pause.
   */
  async settle() {
    const { typed } = this
    const hasSettled = () => this.is_current || (this.told >= typed && Boolean(this.doc?.subscribed))
    const end = Date.now() + WAIT_FOR_OTHERS
    while (!this.is_over && !hasSettled() && Date.now() < end) await wait(20)
    const { link } = this
    const has_settled = hasSettled()
    this.silences = has_settled || !this.doc?.subscribed ? 0 : this.silences + 1
    if (link && this.silences > MOST_SILENCES) this.startAgain(link, 'no answer')
    return has_settled
  }

  /** Whether the editor still follows the others: everything that they wrote until now has then arrived. */
  async isInTouch(): Promise<boolean> {
    const { link, doc, socket } = this
    if (!link?.canSend || !doc) return false
    const answered = done((answer) => doc.fetch(answer)).then(
      () => true,
      (error) => this.startAgain(link, error),
    )
    const is_answered = await Promise.race([answered, wait(WAIT_FOR_OTHERS)])
    this.takeIn()
    return is_answered === true && socket === this.socket && doc.subscribed
  }

  close() {
    this.pause()
    this.leave()
  }

  /** Until its writer has logged in: the others then get what they lack, also the rest of a word. */
  pause() {
    const { socket } = this
    this.is_over = true
    this.started?.reject(undefined)
    this.socket = undefined
    socket?.close()
  }

  private leave() {
    const { link, socket } = this
    this.link = this.doc = this.socket = undefined
    link?.close()
    socket?.close()
  }

  private connect = () => {
    if (this.is_over) return
    this.id = this.options.id()
    if (this.link) moveTo(this.id, this.link)
    const login = this.options.login()
    const socket = (this.socket = this.options.open(this.id, this.by_requests))
    let is_open = false
    // some proxies neither pass a web socket on nor refuse it
    let is_silent = false
    const timer = setTimeout(() => {
      is_silent = true
      socket.close()
    }, LONGEST_OPENING)
    socket.addEventListener('open', () => {
      is_open = true
      clearTimeout(timer)
    })
    socket.addEventListener('close', ({ code }) => {
      clearTimeout(timer)
      if (socket !== this.socket) return
      const is_shut = !is_open && (is_silent || this.options.isOnline())
      this.by_requests = is_shut && !this.by_requests
      // refused for a login that has changed meanwhile
      if (login !== this.options.login()) this.connectLater()
      else this.lose(code)
    })
    if (this.link) return this.link.bindToSocket(socket)
    const link = (this.link = new Connection(socket as never) as Link)
    link.on('error', (error) => this.startAgain(link, error))
    link.on('receive', (message) => this.storeWhenAsked(link, message))
    this.join(link).catch((error) => this.startAgain(link, error))
  }

  private lose(code: number) {
    const is_locked = locked.includes(code)
    if (this.started && (is_locked || final.includes(code))) this.started.reject(code)
    else if (final.includes(code)) this.end(code)
    else {
      if (is_locked) this.options.onLocked(code)
      this.connectLater()
    }
  }

  /** A text that has moved with its folder goes on at its new place, which nobody tells while the line is away. */
  private async end(code: number) {
    const { id } = this
    const asks = code === closings.removed ? this.options.readStored() : undefined
    const failure = await asks?.then(() => undefined, codeOf)
    if (this.is_over) return
    // somebody may have moved it back before this page asked
    const is_there = asks !== undefined && failure === undefined
    if (is_there || this.options.id() !== id || no_answer.includes(failure)) return this.connectLater()
    this.pause()
    // it may have moved to where only its writer may go
    const needs_login = failure !== undefined && refusals_of_token.includes(failure)
    this.options.onRefused(needs_login ? closings.not_allowed : code)
  }

  /** At once when the page hears from the server again. */
  private connectLater() {
    const connect = () => {
      clearTimeout(timer)
      hub.off('socketio.connect', connect)
      this.connect()
    }
    const pause = Math.min(100 * 2 ** this.pauses++, longest_pause)
    const timer = setTimeout(connect, pause * (0.5 + Math.random()))
    hub.on('socketio.connect', connect)
  }

  /** The relay has another document now, or none: what is written here goes into that one. */
  private startAgain(link: Link, reason: unknown) {
    if (this.is_over || link !== this.link) return
    console.warn('The shared text starts again:', reason)
    this.leave()
    this.connectLater()
  }

  private async join(link: Link) {
    const doc = link.get(shared_texts, this.id)
    doc.on('error', (error) => this.startAgain(link, error))
    doc.on('del', () => this.startAgain(link, 'deleted'))
    await done((answer) => doc.subscribe(answer))
    const begun = doc.type ? undefined : await this.begin(doc)
    if (link === this.link) this.follow(doc, begun)
  }

  /**
   * Nobody else shares the text now, but others may have saved it, and this page may not have heard of it yet. Answers
   * with the text as it was here.
   */
  private async begin(doc: Doc) {
    const theirs = await this.options.readStored()
    const mine = this.quill.getContents()
    const text = theirs ? this.merge(theirs) : mine
    await done((answer) => doc.create(text, 'rich-text', answer))
    return mine
  }

  private follow(doc: Doc, begun?: Delta) {
    const [mine, theirs] = [this.quill.getContents(), new Delta(doc.data)]
    const both = begun ? mergeTexts({ before: begun, mine, theirs }) : this.merge(theirs, doc.version)
    this.quill.updateContents(changeBetween(mine, both), this.started ? LOAD : 'api')
    this.held = new Delta()
    this.agreed = undefined
    this.pauses = this.silences = 0
    this.doc = doc
    // it goes on after a break, though nobody may type here
    doc.on('no write pending', () => (this.pauses = 0))
    doc.on('op', (change, source) => source || this.receive(change as never))
    const own = changeBetween(theirs, both)
    if (own.length()) this.submit(own, theirs)
    if (this.started) this.started.resolve()
    // what is stored by now is what all start from next time
    else void this.options.store()
  }

  /**
   * Both come from what the others last had from here. Only a document that began anew since may never have had all of
   * it, and then both come from what was stored.
   */
  private merge(theirs: Delta, version?: number | null) {
    const { agreed, agreed_at } = this
    const changes = version! - agreed_at!
    const is_same = changes >= 0 && changes < most_changes
    const before = agreed && (is_same || hasAll(theirs, agreed)) ? agreed : this.options.known()
    return mergeTexts({ before, mine: this.quill.getContents(), theirs })
  }

  /** The relay asks before something takes the text from its writers, such as a removal. */
  private async storeWhenAsked(link: Link, message: { data: unknown }) {
    if ((message.data as { a?: unknown }).a !== store_now) return
    message.data = null
    await this.options.store()
    // whose connection has ended meanwhile isn't waited for, and the next one may not be open yet
    if (link.canSend) link.send({ a: store_now })
  }

  private receive({ ops, by = '' }: Change) {
    // another page may bring more from here; it is no part of what is typed now
    if (!this.held.length()) this.held_by = by === this.source ? '' : by
    this.held = this.held.compose(new Delta(ops as Op[]))
    if (this.doc?.subscribed) this.takeIn()
    else this.takeInSoon()
  }

  private takeInSoon = () => {
    this.timer ??= setTimeout(this.takeIn, CATCH_UP_IN)
  }

  /** Brings what others wrote into the editor. */
  private takeIn = () => {
    clearTimeout(this.timer)
    this.timer = undefined
    const { quill } = this
    if (this.is_over || quill.composition.isComposing || !this.held.length()) return
    // WebKit tells of a typed letter a moment after it stands in the text
    quill.update('user')
    const change = this.held
    this.held = new Delta()
    leaveCursor(quill, change)
    const cursor = quill.hasFocus() ? quill.getSelection() : null
    const is_backward = document.getSelection()?.direction === 'backward'
    const caption = quill.root.querySelector<HTMLInputElement>('input:focus')
    const [from, to] = [caption?.selectionStart ?? 0, caption?.selectionEnd ?? 0]
    quill.updateContents(change, 'api')
    if (is_backward && quill.getSelection()?.length) selectBackward()
    if (cursor?.length === 0 && cursor.index !== this.typed_to) waitBehind(quill, change, cursor.index)
    // the editor takes the cursor of whoever writes the caption of a picture for its own, and moves it into the text
    caption?.setSelectionRange(from, to)
    this.typed_to = change.transformPosition(this.typed_to, true)
    this.options.onReceived()
  }

  private send = (change: Delta, before: Delta, source: EmitterSource) => {
    // a word may end after a pause has begun
    if (source !== 'user' || (this.is_over && !this.doc)) return
    this.typed_to = new Delta(change.filter((op) => !op.delete)).length()
    const own = { ops: change.ops, by: this.source }
    const held = { ops: this.held.ops, by: this.held_by }
    this.held = new Delta(type.transform(held, own, 'left').ops as Op[])
    this.submit(type.transform(own, held, 'right'), before)
  }

  private submit({ ops }: Pick<Change, 'ops'>, before: Delta) {
    const { doc, link } = this
    const typed = ++this.typed
    if (!this.agreed) [this.agreed, this.agreed_at] = [before, doc?.version]
    doc?.submitOp({ ops, by: this.source } as never, { source: this.source }, (error) => {
      if (error && link) return this.startAgain(link, error)
      this.told = typed
      this.pauses = 0
      if (doc === this.doc && !doc.hasWritePending()) this.agreed = undefined
    })
    this.options.onChange()
  }
}

/** The document has a new address: its folder has moved. */
function moveTo(id: string, { collections }: Link) {
  for (const doc of Object.values(collections[shared_texts] ?? {})) {
    doc.id = id
    collections[shared_texts] = { [id]: doc }
  }
}

/** Whoever left the text for a menu or a button stays there: the editor would follow its cursor back into the text. */
function leaveCursor(quill: Quill, change: Delta) {
  // the link whose address somebody changes
  const { linkRange: link } = (quill.theme as unknown as { tooltip: { linkRange?: Range } }).tooltip
  if (link) link.index = change.transformPosition(link.index)
  if (quill.hasFocus()) return
  if (quill.getSelection()) document.getSelection()!.removeAllRanges()
  const { savedRange } = quill.selection
  savedRange.index = change.transformPosition(savedRange.index)
}

/**
 * Whoever waits behind a word that somebody else is typing would begin in the middle of it. Once the other one goes on in
 * a new line, both have their own; but who waits before words goes along with them.
 */
function waitBehind(quill: Quill, change: Delta, cursor: number) {
  const before = change.transformPosition(cursor, true)
  const behind = change.transformPosition(cursor)
  const [line, offset] = quill.getLine(before)
  const end_of_line = before - offset + (line?.length() ?? 1) - 1
  const was_last = quill.getText(behind, 1) === '\n'
  quill.setSelection(was_last ? Math.min(behind, end_of_line) : behind, 0, 'silent')
}

/** The editor turns a selection around, and whoever goes on selecting would lose letters at its other end. */
function selectBackward() {
  const selection = document.getSelection()!
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0)
  selection.setBaseAndExtent(endContainer, endOffset, startContainer, startOffset)
}
