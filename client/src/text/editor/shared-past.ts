import { Delta } from 'quill'
import type { Beginning } from '#common/shared-texts.ts'
import { isWord, piecesOf } from './word-changes.ts'

const most_changes = 2000
/** Longer texts are compared with fewer of their former ones. */
const most_compared = 3_000_000
/** What is compared letter by letter, too. */
const most_likely = 20
/** A word that is kept for nothing is a nuisance, one that goes for nothing is a loss. */
const weight_of_loss = 20

/** The texts that this editor had in common with all others, one after the other. */
export class SharedPast {
  private first: Delta
  private changes: { change: Delta; version: number }[] = []

  constructor(text: Delta) {
    this.first = text
  }

  /** Takes note of a change that led to the given version. */
  add(change: Delta, version: number) {
    this.changes.push({ change, version })
    if (this.changes.length <= most_changes) return
    for (const former of this.changes.splice(0, most_changes / 2))
      this.first = this.first.compose(former.change)
  }

  /** Nothing where the versions of before say nothing any more. */
  get version() {
    return this.changes.at(-1)?.version || undefined
  }

  /** To be called when the text is shared at another place, where versions are counted anew. */
  forgetVersions() {
    for (const change of this.changes) change.version = 0
  }

  /** The last one that somebody had who had heard of the changes until then. */
  at(version = Infinity): Delta {
    const heard = this.changes.filter((one) => one.version <= version)
    return heard.reduce((text, { change }) => text.compose(change), this.first)
  }

  /** The last one that is part of a shared text, though that began anew while this editor was away. */
  commonWith(text: Delta & { beginnings?: Beginning[] }): Delta {
    const { version = 0 } = this
    const missed = text.beginnings?.filter((beginning) => beginning.version > version) ?? []
    if (missed.some(({ after }) => after === undefined)) return this.closestTo(text)
    return this.at(Math.min(...missed.map(({ after }) => after!)))
  }

  /** The one from which somebody made the given text, as far as its words tell, and then its letters. */
  closestTo(text: Delta): Delta {
    const words = countsOf(text)
    const pause = Math.ceil((this.changes.length * text.length()) / most_compared)
    let candidate = this.first
    let likely = [{ candidate, distance: distanceBetween(countsOf(candidate), words) }]
    const takeBest = () => (likely = likely.sort((a, b) => a.distance - b.distance).slice(0, most_likely))
    for (const [place, { change }] of this.changes.entries()) {
      candidate = candidate.compose(change)
      if (place % pause && place < this.changes.length - 1) continue
      likely.push({ candidate, distance: distanceBetween(countsOf(candidate), words) })
      if (likely.length > 2 * most_likely) takeBest()
    }
    takeBest()
    const distances = likely.map(({ candidate }) => lettersBetween(candidate, text))
    return likely[distances.indexOf(Math.min(...distances))]!.candidate
  }
}

const lettersBetween = (former: Delta, next: Delta) =>
  former.diff(next).reduce((distance, { insert, delete: removed = 0 }) => {
    const added = typeof insert === 'string' ? insert.length : insert ? 1 : 0
    return distance + added + weight_of_loss * removed
  }, 0)

function countsOf(text: Delta) {
  const counts = new Map<unknown, number>()
  for (const piece of piecesOf(text))
    if (isWord(piece)) {
      const key = typeof piece.insert === 'string' ? piece.insert : JSON.stringify(piece.insert)
      counts.set(key, (counts.get(key) ?? 0) + 1)
    }
  return counts
}

function distanceBetween(former: Map<unknown, number>, next: Map<unknown, number>) {
  let distance = 0
  for (const [word, count] of former) distance += weight_of_loss * Math.max(0, count - (next.get(word) ?? 0))
  for (const [word, count] of next) distance += Math.max(0, count - (former.get(word) ?? 0))
  return distance
}
