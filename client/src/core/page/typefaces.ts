/** The typefaces that come with the client. */
export interface Typeface {
  family: string
  /** Its package under `@fontsource`. */
  source: string
  weights?: number[]
  /** The family isn't free: people who own it see it, the others see the source in its place. */
  is_substitute?: boolean
}

export const interface_fonts: Typeface[] = [
  { family: 'Fira Sans', source: 'fira-sans', weights: [400, 500, 600, 700] },
  { family: 'Fira Mono', source: 'fira-mono' },
  { family: 'Fira Code', source: 'fira-code' },
]

export const publication_fonts: Typeface[] = [
  { family: 'Alegreya', source: 'alegreya' },
  { family: 'Archivo', source: 'archivo' },
  { family: 'Belle Allure CE', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Belle Allure CM', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Faune', source: 'alegreya', is_substitute: true },
  { family: 'IBM Plex Mono', source: 'ibm-plex-mono' },
  { family: 'IBM Plex Sans', source: 'ibm-plex-sans' },
  { family: 'IBM Plex Serif', source: 'ibm-plex-serif' },
  { family: 'Karla', source: 'karla' },
  { family: 'Krub', source: 'krub' },
  { family: 'Luciole', source: 'atkinson-hyperlegible', is_substitute: true },
  { family: 'Marelle', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Marelle Baton', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Marelle LIGNES', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'OpenDyslexic', source: 'opendyslexic' },
  { family: 'PT Serif', source: 'pt-serif' },
  { family: 'Raleway', source: 'raleway' },
  { family: 'Roboto', source: 'roboto' },
  { family: 'Roboto Mono', source: 'roboto-mono' },
  { family: 'Rubik', source: 'rubik' },
  { family: 'Source Sans Pro', source: 'source-sans-pro' },
  { family: 'Source Serif Pro', source: 'source-serif-pro' },
  { family: 'Spectral', source: 'spectral' },
  { family: 'Volkhov', source: 'volkhov' },
  { family: 'Work Sans', source: 'work-sans' },
]

const css_families =
  'serif sans-serif monospace cursive fantasy system-ui ui-serif ui-sans-serif ui-monospace ui-rounded math emoji fangsong inherit initial unset revert revert-layer default'.split(
    ' ',
  )
const reserved = [...css_families, ...interface_fonts.map(({ family }) => family.toLowerCase())]

/** Names that would change the letters of the whole interface, or mean no typeface at all. To browsers, `ſ` is an `s`. */
export const isReservedFamily = (name: unknown) =>
  reserved.includes(
    String(name)
      .replace(/["'\\]/g, '')
      .trim()
      .replace(/\s+/g, ' ')
      .toUpperCase()
      .toLowerCase(),
  )
