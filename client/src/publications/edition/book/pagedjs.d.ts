/** The library comes without types; these are the parts that the engine uses. */
declare module 'pagedjs' {
  export interface Page {
    element: HTMLElement
    /** Counted from 0. */
    position: number
    /** It follows its own size, and cuts off what it takes for too much. */
    removeListeners: () => void
  }

  interface Flow {
    pagesArea: HTMLElement
    pages: Page[]
    /** How many pages there are. */
    total: number
    /** The document after the sheet has removed what it doesn't show. */
    source: DocumentFragment
  }

  export class Previewer {
    chunker: {
      loadFonts: () => Promise<unknown>
      on: (name: 'renderedPage', listener: (page: Page) => void) => void
    }
    polisher: {
      insert: (styles: string) => HTMLStyleElement
      /** Takes all its styles out of the page. */
      destroy: () => void
    }
    preview(document: string, styles: Record<string, string>[], place: HTMLElement): Promise<Flow>
  }
}
