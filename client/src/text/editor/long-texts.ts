import { Parchment } from 'quill'

const { Registry, ScrollBlot } = Parchment
type Blot = Parchment.Blot
type Blots = Parchment.LinkedList<Blot>

/** The editor asks it of each line that it adds, and would search all lines of the text. */
function contains(this: Blots, blot: Blot) {
  return blot.parent?.children === this && (blot.prev ? blot.prev.next : this.head) === blot
}
const some_blots = new ScrollBlot(new Registry(), document.createElement('div')).children
Object.assign(Object.getPrototypeOf(some_blots), { contains })

/** A line in which 3,700 words have looks of their own, or a text with 25,000 of them, takes the editor some seconds. */
const most_steps = 25_000_000
const steps_of_look = 1000

/**
 * Nobody gives so many words looks of their own, but somebody may store a text that stops the pages of all who open it
 * for minutes: the editor goes through a line from its beginning to place each piece. Words, lines and medias stay.
 */
export function dropEndlessLooks({ body }: Document, lines: string) {
  const looks = body.querySelectorAll(`:not(${lines}, br, figure *)`)
  const places = new Map<Element, number>()
  let steps = 0
  for (const { parentElement } of looks) {
    const place = places.get(parentElement!) ?? 0
    places.set(parentElement!, place + 1)
    steps += steps_of_look + 3 * place
  }
  if (steps <= most_steps) return
  for (const look of looks) {
    // one by one: browsers take no hundred thousand at once
    while (look.firstChild) look.before(look.firstChild)
    look.remove()
  }
  body.normalize()
}
