/** The library comes without types. */
declare module 'markdown-it-link-attributes' {
  import type { MarkdownIt } from 'markdown-it'

  // `matcher` gets the address of a link and decides whether it receives the `attrs`.
  export default function addLinkAttributes(
    parser: MarkdownIt,
    options: { matcher: (address: string) => boolean; attrs: Record<string, string> },
  ): void
}
