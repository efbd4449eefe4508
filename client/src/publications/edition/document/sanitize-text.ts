import DOMPurify from 'dompurify'
import { closeLooks, openApart, rules } from '@/core/values/sanitize.ts'
import { tellsAddress } from '../styles/tells-address.ts'

/** A purifier of its own, so that its hooks change no other text. */
const purifier = DOMPurify(window)

/**
 * Players and documents from the web, and the documents that lie beside an exported page. Any other file there would be
 * a part of the site on which the page lies, and could do what it may.
 */
const FRAMED = /^(https?:\/\/|\.\/medias\/[^?#]+\.pdf$)/i

purifier.addHook('uponSanitizeElement', (node, { tagName }) => {
  if (tagName === 'iframe' && !FRAMED.test((node as Element).getAttribute('src') ?? ''))
    (node as Element).remove()
})

/** What a player needs; the camera and the microphone of its readers are no business of a text. */
const GRANTED = /^(autoplay|fullscreen|encrypted-media|picture-in-picture)\b/

purifier.addHook('uponSanitizeAttribute', (_node, attribute) => {
  if (attribute.attrName !== 'allow') return
  const wishes = attribute.attrValue.split(';').map((wish) => wish.trim())
  attribute.attrValue = wishes.filter((wish) => GRANTED.test(wish)).join('; ')
})

purifier.addHook('uponSanitizeAttribute', (_node, attribute) => {
  if (attribute.attrName === 'style' && tellsAddress(attribute.attrValue)) attribute.keepAttr = false
})

purifier.addHook('afterSanitizeAttributes', openApart)

/** Each paragraph, heading and list item is written in the direction of its own first word. */
purifier.addHook('afterSanitizeAttributes', (node) => {
  if (/^(P|H\d|LI)$/.test(node.tagName) && !node.hasAttribute('dir')) node.setAttribute('dir', 'auto')
})

/** The sheet of a book could tell others what is typed in it: letter by letter, with a typeface for each. */
purifier.addHook('afterSanitizeAttributes', (node) => {
  if (/^(INPUT|TEXTAREA)$/.test(node.tagName)) node.setAttribute('readonly', '')
})

/** The markup of a book's text, as far as it can do no harm. */
export const sanitizeText = (markup: string): string =>
  purifier.sanitize(closeLooks(markup), {
    ...rules,
    ADD_TAGS: ['iframe'],
    ADD_ATTR: [...rules.ADD_ATTR, 'frameborder', 'allowfullscreen', 'allow'],
  })
