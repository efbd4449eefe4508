/*
 * Builds the controls of a text editor and adds what Quill can't do with them alone. The allowed
 * formats decide which groups of buttons and selects are made, and their ql- classes tell Quill
 * which format each control drives. Quill then puts lists of its own in front of the selects, so
 * finishPickers has something to work on only once the editor has been made with this toolbar. The
 * size label is mended separately when the size in the text isn't in the list, and the handlers
 * answer for emoji, sizes and tables.
 */
import type Quill from 'quill'
import { t } from '@/core/i18n/index.ts'
import { fonts, line_heights } from './formats.ts'
import { element } from './media-card.ts'
import { normalizeSize } from './text-size.ts'

type Choice = [value: string, label?: string]

/**
 * The empty entry is the choice without a format, listed between 12 and 16 pixels where the usual
 * size belongs.
 */
const sizes = ['10px', '12px', '', '16px', '20px', '28px', '36px', '48px']
const CUSTOM = 'custom'

const colors = [
  '#000000',
  '#353535',
  '#b9b9b9',
  '#fff',
  '#1d327f',
  '#52c5b9',
  '#ffbe32',
  '#fc4b60',
  '#ff3333',
  '#08cc11',
  '#1c52ee',
  '#ff9c33',
  '#000000',
  '#bdb3b3',
  '#ae1cee',
  '#fff933',
  '#a54a0f',
]
const backgrounds = [
  'transparent',
  '#f1f1f1',
  '#b9b9b9',
  '#bec6e5',
  '#a5e5da',
  '#ffd892',
  '#ff808c',
  '#ff3333',
  '#08cc11',
  '#1c52ee',
  '#ff9c33',
  '#000000',
  '#bdb3b3',
  '#ae1cee',
  '#fff933',
  '#a54a0f',
]

/** The controls for the formats that a text may have. */
export function makeToolbar(formats: string[]): HTMLElement {
  const has = (name: string) => formats.includes(name)
  // These are filtered below by their class without the ql- prefix, so each name has to be spelled
  // exactly as in the formats.
  const marks = [
    button('bold', t('text_bold')),
    button('italic', t('text_italic')),
    button('underline', t('text_underline')),
    button('strike', t('text_strike')),
    button('link', t('text_link')),
    button('emoji', t('choose_emoji'), undefined, '😀'),
    button('blockquote', t('text_blockquote')),
    button('warning', t('text_warning'), undefined, '⚠'),
  ]
  const groups = [
    has('font') && [
      picker(
        'font',
        t('text_font'),
        fonts.map((family) => [family, family]),
      ),
    ],
    has('header') && [
      picker('header', t('text_style'), [
        ['', t('text_regular')],
        ['1', t('text_heading_1')],
        ['2', t('text_heading_2')],
        ['3', t('text_heading_3')],
      ]),
    ],
    has('size') && [
      picker('size', t('text_size'), [
        ...sizes.map<Choice>((size) => [size, size || 'Par défaut']),
        [CUSTOM, t('custom')],
      ]),
    ],
    has('lineheight') && [
      picker(
        'lineheight',
        t('text_line_height'),
        line_heights.map((height) => [height, nameOf(height)]),
      ),
    ],
    marks.filter(({ className }) => has(className.replace('ql-', ''))),
    has('color') && [
      picker(
        'color',
        t('text_color'),
        colors.map((color) => [color]),
      ),
    ],
    has('background') && [
      picker(
        'background',
        t('text_background'),
        backgrounds.map((color) => [color]),
      ),
    ],
    has('list') && [
      button('list', t('text_list_ordered'), 'ordered'),
      button('list', t('text_list_bullet'), 'bullet'),
    ],
    has('align') && [
      button('align', t('text_align_left'), ''),
      button('align', t('text_align_center'), 'center'),
      button('align', t('text_align_right'), 'right'),
      button('align', t('text_align_justify'), 'justify'),
    ],
    has('code-block') && [button('code-block', t('text_code'))],
    has('table') && [button('table', t('text_table'))],
    formats.length > 0 && [button('clean', t('text_clean'))],
  ]
  // Formats that aren't allowed leave false, but marks without any match leave an empty array,
  // which would become an empty span.
  const shown = groups.filter((group) => group && group.length > 0) as HTMLElement[][]
  return element(
    'div',
    { role: 'toolbar' },
    ...shown.map((group) => element('span', { class: 'ql-formats' }, ...group)),
  )
}

const nameOf = (line_height: string) =>
  ({ '': 'Normal', '1.25': t('text_tight'), '1.65': t('text_spacious') })[line_height] ?? line_height

const button = (name: string, title: string, value?: string, sign = '') =>
  element('button', { type: 'button', class: `ql-${name}`, title, 'aria-label': title, value }, sign)

/** The choice without a value stands for no format at all. */
const picker = (name: string, title: string, choices: Choice[]) =>
  element(
    'select',
    { class: `ql-${name}`, title },
    ...choices.map(([value, label = '']) =>
      element('option', value ? { value } : { selected: 'selected' }, label),
    ),
  )

/**
 * Names the lists that the editor has made of our choices, and shows the name of each typeface in its own letters.
 */
export function finishPickers(toolbar: HTMLElement) {
  // Quill inserts its list right before the select that it hides, hence the previous sibling.
  for (const select of toolbar.querySelectorAll('select'))
    select.previousElementSibling?.querySelector('.ql-picker-label')?.setAttribute('title', select.title)
  // The quotes that JSON.stringify adds make the name a CSS string, so that one with spaces stays
  // whole.
  for (const item of toolbar.querySelectorAll<HTMLElement>('.ql-font .ql-picker-item'))
    item.style.setProperty('--family', JSON.stringify(item.dataset.value))
}

/** Of a size that isn't in its list, the editor would go on naming the one before. */
export function nameOwnSize(toolbar: HTMLElement) {
  // Quill sets the index to -1 when no option fits. Without a size select the comparison gives
  // true as well, so the label is looked up only where it exists.
  const is_listed = toolbar.querySelector<HTMLSelectElement>('select.ql-size')?.selectedIndex !== -1
  if (!is_listed) toolbar.querySelector<HTMLElement>('.ql-size .ql-picker-label')!.dataset.label = t('custom')
}

/** What the controls do that the editor doesn't know by itself. */
export const toolbarHandlers = ({ pickEmoji }: { pickEmoji: () => void }) => ({
  emoji: pickEmoji,
  // Quill calls handlers with its toolbar module as this, so they can't be arrow functions. It
  // passes false for the choice without a value, which removes the format, while undefined leaves
  // the text as it is.
  size(this: { quill: Quill }, value: string | false) {
    const size = value === CUSTOM ? askForSize(this.quill) : value
    if (size !== undefined) this.quill.format('size', size, 'user')
  },
  table(this: { quill: Quill }) {
    const table = this.quill.getModule('table') as { insertTable: (rows: number, columns: number) => void }
    table.insertTable(3, 3)
  },
})

/**
 * Gives undefined both when the question is cancelled and when the answer is no number. A
 * selection with several sizes yields an array, so 16 is proposed then; for 12.5px the proposal is
 * 12.5, and an answer of 12,5 comes back as 12.5px.
 */
function askForSize(quill: Quill) {
  const { size } = quill.getFormat()
  const current = normalizeSize(typeof size === 'string' ? size : '') ?? '16px'
  const answer = prompt(`${t('text_size')} (px)`, current.replace('px', ''))
  return answer === null ? undefined : normalizeSize(answer)
}
