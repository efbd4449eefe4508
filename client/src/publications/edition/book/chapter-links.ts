/** Lets texts link to a chapter by its title, `[Our hens](#our-hens)`: a table of contents finds its page by that. */
export function linkToChapters(text: DocumentFragment) {
  const chapters = [...text.querySelectorAll<HTMLElement>('.chapter')]
  for (const link of text.querySelectorAll<HTMLAnchorElement>('a[href^="#"]')) {
    const name = readName(link.hash.slice(1))
    if (text.getElementById(name)) continue
    const place = chapters.findIndex(({ dataset }) => lettersOf(dataset.chapterTitle!) === lettersOf(name))
    if (place === -1 || !lettersOf(name)) continue
    chapters[place]!.id ||= `chapter-${place + 1}`
    link.href = `#${chapters[place]!.id}`
  }
}

function readName(hash: string) {
  try {
    return decodeURIComponent(hash)
  } catch {
    return hash
  }
}

/** Whatever signs, accents and capitals a title has. */
const lettersOf = (title: string) =>
  title
    .normalize('NFD')
    .replace(/[^\p{L}\p{N}]/gu, '')
    .toLowerCase()
