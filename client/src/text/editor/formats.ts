import Quill, { Parchment } from 'quill'
import BlockBlot, { BlockEmbed } from 'quill/blots/block.js'
import Link from 'quill/formats/link.js'
import { interface_fonts, publication_fonts } from '@/core/page/typefaces.ts'
import { root } from '@/core/root.ts'
import { CardEditable } from './card-editable.ts'
import { MediaCard } from './media-card.ts'
import { PastedMarkup } from './pasted.ts'
import { TypedText } from './typed-text.ts'
import { Undo } from './undo.ts'

const { Scope, StyleAttributor } = Parchment

const [first_font, ...other_fonts] = [...interface_fonts, ...publication_fonts].map(({ family }) => family)

/** A typeface that was added to the instance shows after the next load of the page. */
export const fonts = [first_font!, ...root.app_infos.custom_fonts.map(({ title }) => title), ...other_fonts]
export const line_heights = ['', '1', '1.25', '1.65', '2']

/**
 * The formats that the editor keeps: emoji are letters, and lists need their indents. What stands among the letters is
 * kept in every text: all who write there count their places by it.
 */
export const keptFormats = (formats: string[]) => [
  ...formats.flatMap((name) => (name === 'emoji' ? [] : name === 'list' ? ['list', 'indent'] : name)),
  'media',
  'divider',
]

class Font extends StyleAttributor {
  /** Quoted, since the names of custom fonts may hold anything. */
  override add(node: HTMLElement, family: string) {
    return super.add(node, JSON.stringify(family))
  }
  override value(node: HTMLElement): string {
    return super.value(node).replace(/["']/g, '')
  }
}

class Divider extends BlockEmbed {
  static override blotName = 'divider'
  static override tagName = 'hr'
}

class Warning extends BlockBlot {
  static override blotName = 'warning'
  static override tagName = 'div'
  static override className = 'u-warning'
}

/** People leave out the `https://` of an address. */
class SafeLink extends Link {
  static override sanitize(address: string) {
    return super.sanitize(/^[\w-]+(\.[\w-]+)+([/?#:]|$)/.test(address) ? `https://${address}` : address)
  }
}

Quill.register(
  {
    'formats/font': new Font('font', 'font-family', { scope: Scope.INLINE, whitelist: fonts }),
    'formats/size': new StyleAttributor('size', 'font-size', { scope: Scope.INLINE }),
    'formats/lineheight': new StyleAttributor('lineheight', 'line-height', {
      scope: Scope.BLOCK,
      whitelist: line_heights.filter(Boolean),
    }),
    'formats/divider': Divider,
    'formats/warning': Warning,
    'formats/link': SafeLink,
    'formats/media': MediaCard,
    'modules/cardEditable': CardEditable,
    'modules/clipboard': PastedMarkup,
    'modules/history': Undo,
    'modules/input': TypedText,
  },
  true,
)
