import Quill, { Delta, type EmitterSource } from 'quill'
import { Connection, types } from 'sharedb/lib/client'
import type { Doc } from 'sharedb/lib/sharedb'
import { closings, richText, shared_texts, type Beginning, type Change } from '#common/shared-texts.ts'
import { wait } from '@/core/values/wait.ts'
import { mergeTexts } from './merge-texts.ts'
import { SharedPast } from './shared-past.ts'

types.register(richText(Delta))

/** What loading a text is to the editor: neither typed here nor told by others. */
export const LOAD = 'load' as EmitterSource

interface Options {
  /** It changes when the text goes elsewhere with its folder. */
  id: () => string
  open: (id: string) => WebSocket
  /** Resolves when it is known where the text is now. */
  findPlace: () => Promise<void>
  /** The text as it was before anything was written here that others may not have yet. */
  known: () => Delta
  /** The text as it is stored now; nothing when that is the known one. */
  readStored: () => Promise<Delta | undefined>
  /** Somebody typed here. */
  onChange: () => void
  /** Somebody else typed. */
  onReceived: () => void
  /** The password of the instance is asked for. The text goes on when it was given. */
  onLocked: () => void
  /** The connection ended for good while the text was being edited. */
  onRefused: (code: number) => void
}

const PATIENCE = 10_000
const WAIT_FOR_OTHERS = 2000
const longest_pause = 5000
const MOST_SILENCES = 2
/** Whoever is sent away with one of these would be sent away again. */
const final: number[] = [closings.not_allowed, closings.removed, closings.too_long]

/** What the types of connections and documents don't tell. */
type Link = Connection & { bindToSocket(socket: WebSocket): void }
interface Sent {
  src: string
  seq: number
  op?: Change
}
interface Message extends Omit<Sent, 'op'> {
  a: string
  v: number
  op?: Change | Change['ops']
  error?: unknown
}

const done = (ask: (answer: (error?: unknown) => void) => void) =>
  new Promise<void>((resolve, reject) => ask((error) => (error ? reject(error) : resolve())))

/**
 * Keeps an editor and the document that it shares with other editors the same, through lost connections and restarts
 * of the server.
 */
export class SharedText {
  /** Nothing comes from others any more. */
  is_over = false
  private id = ''
  private link?: Link
  /** Set while the editor follows it. */
  private doc?: Doc
  private socket?: WebSocket
  private pauses = 0
  /** How often in a row others did not answer, though the connection seems open. */
  private silences = 0
  /** Told by others while somebody composes a character or a word, which no change may disturb. */
  private held = new Delta()
  private past?: SharedPast
  private beginnings: Beginning[] = []
  private started?: { resolve: () => void; reject: (reason: unknown) => void }
  private readonly quill: Quill
  private readonly options: Options
  /** Marks what is typed here. */
  private readonly source = Math.random().toString(36).slice(2, 10).padEnd(8, '0')

  constructor(quill: Quill, options: Options) {
    this.quill = quill
    this.options = options
  }

  /** Resolves once the editor shows what everybody writes; fails with a code when it can't. */
  async start() {
    const started = new Promise<void>((resolve, reject) => (this.started = { resolve, reject }))
    const timer = setTimeout(() => this.started?.reject(0), PATIENCE)
    this.connect()
    try {
      await started
      this.quill.history.clear()
      this.quill.on('text-change', this.send)
      this.quill.on('composition-end', this.receiveHeld)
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
    return Boolean(this.doc?.subscribed && !this.doc.hasWritePending())
  }

  /** Waits for it, two seconds at most; answers whether it is so. */
  async settle() {
    const end = Date.now() + WAIT_FOR_OTHERS
    while (!this.is_over && !this.is_current && Date.now() < end) await wait(20)
    const { link, is_current } = this
    this.silences = is_current || !this.doc?.subscribed ? 0 : this.silences + 1
    if (link && this.silences > MOST_SILENCES) this.startAgain(link, 'no answer')
    return is_current
  }

  /** Calls back only if the editor still follows the others: everything that they wrote until now has then arrived. */
  whenInTouch(callback: () => void) {
    const { link, doc } = this
    if (!link?.canSend || !doc) return
    link.once('pong', () => doc === this.doc && doc.subscribed && callback())
    link.ping()
  }

  /** The text from which somebody made the one that they have saved, as far as its words tell. */
  closestTo(saved: Delta) {
    return this.past?.closestTo(saved)
  }

  close() {
    this.is_over = true
    this.started?.reject(0)
    this.quill.off('text-change', this.send)
    this.quill.off('composition-end', this.receiveHeld)
    this.leave()
  }

  private leave() {
    const { link, socket } = this
    this.link = this.doc = this.socket = undefined
    link?.close()
    socket?.close()
  }

  private connect = () => {
    if (this.is_over) return
    if (this.id !== this.options.id()) this.goAlong()
    const socket = (this.socket = this.options.open(this.id))
    socket.addEventListener('close', ({ code }) => socket === this.socket && this.lose(code))
    if (this.link) return this.link.bindToSocket(socket)
    const link = (this.link = new Connection(socket as never) as Link)
    link.on('error', (error) => this.startAgain(link, error))
    link.on('receive', ({ data }) => this.remember(data as never))
    this.join(link).catch((error) => this.startAgain(link, error))
  }

  private lose(code: number) {
    const is_locked = code === closings.password_missing
    if (this.started && (is_locked || final.includes(code))) this.started.reject(code)
    else if (final.includes(code)) this.end(code)
    else {
      if (is_locked) this.options.onLocked()
      this.connectLater()
    }
  }

  /** Who was away while the folder of the text moved goes on at its new place. */
  private async end(code: number) {
    const { link, id } = this
    if (code === closings.removed) await this.options.findPlace()
    if (this.is_over) return
    if (link && this.options.id() !== id) return this.startAgain(link, 'moved')
    this.close()
    this.options.onRefused(code)
  }

  private goAlong() {
    this.leave()
    this.id = this.options.id()
    this.past?.forgetVersions()
    this.beginnings = []
  }

  private connectLater() {
    const pause = Math.min(100 * 2 ** this.pauses++, longest_pause)
    setTimeout(this.connect, pause * (0.5 + Math.random()))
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
    const before = theirs && (this.past?.closestTo(theirs) ?? this.options.known())
    const text = theirs ? mergeTexts({ before: before!, mine, theirs }) : mine
    const beginnings: Beginning[] = [...this.beginnings, { version: doc.version!, after: this.past?.version }]
    await done((answer) => doc.create({ ops: text.ops, beginnings } as never, 'rich-text', answer))
    return mine
  }

  private follow(doc: Doc, begun?: Delta) {
    const theirs = new Delta(doc.data)
    const before = begun ?? this.past?.commonWith(doc.data) ?? this.options.known()
    this.past ??= new SharedPast(before)
    this.past.add(this.past.at().diff(theirs), doc.version!)
    this.beginnings = (doc.data as Change).beginnings ?? []
    const mine = this.quill.getContents()
    const both = mergeTexts({ before, mine, theirs })
    this.quill.updateContents(mine.diff(both), this.started ? LOAD : 'api')
    this.held = new Delta()
    this.pauses = this.silences = 0
    this.doc = doc
    doc.on('op', (change, source) => source || this.receive(new Delta(change as never)))
    this.started?.resolve()
    const own = theirs.diff(both)
    if (own.length()) this.submit(own)
  }

  /** Takes note of each change that others have heard of, too, before the document takes it in. */
  private remember({ a, v, src, seq, op, error }: Message) {
    const { doc, past } = this
    if (a !== 'op' || error || !doc || v !== doc.version) return
    const { inflightOp: sent } = doc as Doc & { inflightOp?: Sent }
    const change = sent?.src === src && sent.seq === seq ? sent.op : op
    if (change) past?.add(new Delta(change as never), v + 1)
  }

  private receive(change: Delta) {
    this.held = this.held.compose(change)
    if (!this.quill.composition.isComposing) this.receiveHeld()
    this.options.onReceived()
  }

  private receiveHeld = () => {
    // WebKit tells of a typed letter a moment after it stands in the text
    this.quill.update('user')
    const change = this.held
    this.held = new Delta()
    if (change.length()) this.quill.updateContents(change, 'api')
  }

  private send = (change: Delta, _before: Delta, source: EmitterSource) => {
    if (source !== 'user') return
    const sent = this.held.transform(change, true)
    this.held = change.transform(this.held)
    this.submit(sent)
  }

  private submit(change: Delta) {
    const { doc, link } = this
    doc?.submitOp({ ops: change.ops, by: this.source } as never, { source: this.source }, (error) => {
      if (error && link) this.startAgain(link, error)
    })
    this.options.onChange()
  }
}
