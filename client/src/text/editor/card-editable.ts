import type Quill from 'quill'
import Module from 'quill/core/module.js'
import { element } from './media-card.ts'

const ratios = ['default', '1/4', '2/4', '3/4']

interface Options {
  /** A ratio lives in the text's markup alone, so the editor doesn't notice its change. */
  onRatio: () => void
}

/** Lets somebody who edits a text select one of its media: to remove it, size it or write its caption. */
export class CardEditable extends Module<Options> {
  /** Ends the selection; missing while no card is selected. */
  leave?: () => void

  constructor(quill: Quill, options: Partial<Options>) {
    super(quill, options)
    quill.root.addEventListener('click', ({ target }) => {
      const card = (target as Element).closest<HTMLElement>('.ql-mediacard')
      if (card && quill.isEnabled() && !this.leave) this.select(card)
    })
  }

  private select(card: HTMLElement) {
    this.quill.disable()
    card.classList.add('is--focused')

    const remove = element('button', { type: 'button', class: '_button_removeMedia' }, 'supprimer ×')
    const select = element(
      'select',
      { class: '_select_ratio' },
      ...ratios.map((ratio) => element('option', {}, ratio)),
    ) as HTMLSelectElement
    select.value = card.dataset.ratio ?? ratios[0]!
    card.append(element('div', { class: 'ql-mediacard-options' }, remove, select))
    select.addEventListener('change', () => {
      card.dataset.ratio = select.value
      select.scrollIntoView({ behavior: 'smooth', block: 'center' })
      this.options.onRatio?.()
    })

    const caption = card.querySelector('figcaption') ?? element('figcaption', {})
    const input = element('input', {
      type: 'text',
      placeholder: 'Légende…',
      value: caption.textContent ?? '',
    }) as HTMLInputElement
    caption.replaceChildren(input)
    card.querySelector('.ql-mediacard-container')?.append(caption)
    // the editor around them would take these for its own
    for (const name of ['keydown', 'beforeinput', 'copy', 'cut', 'paste'])
      for (const field of [input, select]) field.addEventListener(name, (event) => event.stopPropagation())
    setTimeout(() => input.focus(), 50)

    const end = new AbortController()
    const leave = (this.leave = () => {
      end.abort()
      this.deselect(card, caption, input.value.trim())
    })
    const listen = (name: string, ends: (event: Event) => boolean) =>
      window.addEventListener(name, (event) => ends(event) && leave(), { signal: end.signal, capture: true })
    listen('keydown', (event) => ['Escape', 'Enter'].includes((event as KeyboardEvent).key))
    listen('mousedown', (event) => (event as MouseEvent).button === 0 && !card.contains(event.target as Node))
    listen('dragover', () => true)
    remove.addEventListener('click', () => {
      leave()
      const blot = this.quill.scroll.find(card)
      if (blot) this.quill.deleteText(this.quill.getIndex(blot), 1, 'user')
    })
  }

  /** The editor reads the new caption from the page once it may be changed again. */
  private deselect(card: HTMLElement, caption: Element, text: string) {
    this.leave = undefined
    card.classList.remove('is--focused')
    card.querySelector('.ql-mediacard-options')?.remove()
    this.quill.enable()
    this.quill.update('silent')
    if (text) caption.replaceChildren(text)
    else caption.remove()
    this.quill.update('user')
  }
}
