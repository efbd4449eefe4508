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

  interface Hook<Given extends unknown[]> {
    register: (task: (...given: Given) => void) => void
  }

  export class Previewer {
    chunker: {
      hooks: {
        /** For each part of the document that comes onto a page. */
        renderNode: Hook<[rendered: Node, source: Node]>
        /** Where the next page goes on, and what doesn't fit onto this one. */
        onBreakToken: Hook<[rest: { node: Node; offset: number } | undefined, overflow?: Range]>
      }
      loadFonts: () => Promise<unknown>
      /** After each page, `tick` calls for the next one. */
      q: { tick: (next: () => void) => void }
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
