/*
 * Turns a card into a figure element for the editor and reads such an element back into a card.
 * `value` looks for just what `create` leaves in the data attributes, the media element and the
 * caption, so the two have to change together. While a card is being edited its caption is an
 * input, and `captionOf` reads through that.
 */
import { BlockEmbed } from 'quill/blots/block.js'
import { sanitize } from '@/core/values/sanitize.ts'

const tags = { image: 'img', video: 'video', audio: 'audio', text: 'blockquote' } as const

interface Card {
  type: keyof typeof tags
  meta_filename: string
  src?: string
  /** The markup of a quoted text. */
  content?: string
  caption?: string
  alt?: string
}

/** A text may hold thousands without a name, and each alert stops the page. */
let is_told = false

/** A media of the folder inside a text. */
export class MediaCard extends BlockEmbed {
  static override blotName = 'media'
  static override tagName = 'figure'
  static override className = 'ql-mediacard'

  static override create(card: Card) {
    const figure = super.create() as HTMLElement
    const is_player = card.type === 'video' || card.type === 'audio'
    const media = element(tags[card.type], {
      draggable: 'false',
      src: card.src,
      alt: card.alt,
      controls: is_player ? '' : undefined,
    })
    // The content of a quoted text is the one part set as markup, hence the sanitizing; a caption
    // goes in as a text node.
    if (card.type === 'text') media.innerHTML = sanitize(card.content)
    const container = element('div', { class: 'ql-mediacard-container' }, media)
    if (card.caption) container.append(element('figcaption', {}, card.caption))

    for (const name of ['contenteditable', 'draggable']) figure.setAttribute(name, 'false')
    Object.assign(figure.dataset, { type: card.type, meta_filename: card.meta_filename })
    figure.append(container)
    return figure
  }

  static override value(figure: HTMLElement): Card | undefined {
    if (!figure.classList.contains(this.className)) return undefined
    const { type, meta_filename } = figure.dataset as Partial<Card>
    if (!type || !meta_filename) {
      if (!is_told)
        alert(`Missing type or meta_filename : type = ${type} and meta_filename = ${meta_filename}`)
      is_told = true
      return undefined
    }
    // A type that `tags` doesn't know searches for an element `none`, finds nothing and gives no
    // card.
    const media = figure.querySelector(tags[type] ?? 'none')
    if (!media) return undefined
    const own =
      type === 'text'
        ? { content: media.innerHTML }
        : { src: media.getAttribute('src'), alt: media.getAttribute('alt') }
    // Empty values are left out, so an `alt` of '' and a missing one read back as the same card.
    const given = Object.entries({ ...own, caption: captionOf(figure) }).filter(([, value]) => value)
    return { type, meta_filename, ...Object.fromEntries(given) }
  }
}

/** While somebody writes the caption, the card keeps the one it had. */
function captionOf(figure: HTMLElement) {
  const caption = figure.querySelector('figcaption')
  // `defaultValue` is the input's `value` attribute, which typing doesn't change.
  return caption?.querySelector('input')?.defaultValue ?? caption?.textContent
}

export function element(
  tag: string,
  attributes: Record<string, string | undefined>,
  ...content: (Node | string)[]
): HTMLElement {
  const made = document.createElement(tag)
  // An empty string still sets its attribute, which is how `controls` is switched on; only
  // undefined leaves it out.
  for (const [name, value] of Object.entries(attributes))
    if (value !== undefined) made.setAttribute(name, value)
  made.append(...content)
  return made
}
