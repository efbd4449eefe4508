import slugify from '@sindresorhus/slugify'

const MAX_LENGTH = 100
/** Enough for a name of that length, whatever its signs become. */
const MOST_READ = 1000
/** Windows takes these names for devices, whatever their extension: such a folder can't be opened there. */
const devices = /^(con|prn|aux|nul|(com|lpt)[0-9])$/

/** One lower-case segment of an address, of letters, digits and hyphens. */
export function slug(term: unknown): string {
  const made = slugify(String(term ?? '').slice(0, MOST_READ), { decamelize: false })
  const name = made.slice(0, MAX_LENGTH).replace(/-+$/, '') || 'untitled'
  return devices.test(name) ? `${name}-1` : name
}

/**
 * The same for names that some disks take for one: those that differ in their letters' case, or in how accents are
 * stored. It goes by way of capitals, as disks do that take `ſ` for `s`.
 */
export const caseless = (name: string) => name.normalize().toUpperCase().toLowerCase()

/** Signs that are drawn alike, most of them letters of other alphabets. The first stands for all. */
const drawn_alike =
  "'’‘ʼ -‐–− AАΑ aа ÆӔ æӕ BВΒ CСϹ cс dԁ EЕΕ eе HНΗ hһհ iіı JЈͿ jјϳ KКΚ lIІӀӏΙ MМΜϺ NΝ nո OОΟ oоοօ PРΡ pрρ qԛ SЅ sѕ TТΤ uս vν WԜ wԝ XХΧ xх YҮΥ yу ZΖ"
const first_alike = new Map(
  drawn_alike.split(' ').flatMap(([first, ...others]) => others.map((letter) => [letter, first!])),
)

/** A name as people see it: nobody tells `Anna` from one with a space behind it, or with letters that don't show. */
export function asSeen(name: string): string {
  const shown = name
    .normalize('NFKD')
    // the last three are a letter and signs that show as blanks, which children copy from web pages
    .replace(/[\t-\r\p{Z}\u1160\u2800\u{1d159}]/gu, ' ')
    .replace(/[\p{Default_Ignorable_Code_Point}\p{Cf}\p{Cc}\ufffc]/gu, '')
    .replace(/ +/g, ' ')
    .trim()
  const letters = Array.from(shown, (letter) => first_alike.get(letter) ?? letter)
  // a dot more on an i doesn't show
  return letters.join('').replace(/(?<=[ij])\u0307+/g, '')
}

/** The file that a name opens, wherever that is: some signs and what stands at the end make no difference on some disks. */
export const asOpened = (name: string) =>
  caseless(
    name
      .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
      // `meta.txt::$DATA`
      .replace(/:.*/s, '')
      // `meta.txt. `; begun anew at each of a thousand points, the search would take as long as a film
      .replace(/(?<![. ])[. ]+$/, ''),
  )

/** The first of the wished name, `name-1`, `name-2` and so on that nobody has. */
export function firstFree(wished: string, isTaken: (name: string) => boolean, numbered = suffixed): string {
  let name = wished
  for (let n = 1; isTaken(name); n++) name = numbered(wished, n)
  return name
}

/**
 * The name of what comes into a bin. Unless it `spares` its namesake there, it replaces it, but nothing that only some
 * disks take for the same.
 */
export function nameInBin(wished: string, present: string[], numbered = suffixed, spares = false): string {
  const others = new Set(present.filter((name) => spares || name !== wished).map(caseless))
  return firstFree(wished, (name) => others.has(caseless(name)), numbered)
}

const suffixed = (name: string, n: number) => `${name}-${n}`

/** Files carry their number before the first dot: `a-1.jpg`, `a-1.jpg.meta.txt`. */
export const numberedFile = (name: string, n: number) => name.replace(/(?=\.)|$/, `-${n}`)
