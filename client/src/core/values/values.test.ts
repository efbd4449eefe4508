/*
 * Holds the helpers for paths, lists, searches, copies, links and embeds to fixed examples. Where
 * one input gives one output, the examples run through `table`, which makes a named test of each
 * row. What needs several steps, such as changing a source after it was copied, stands as a test
 * of its own. The helpers are called directly, without a page or a server, and each test builds
 * its own data, so the order of the tests does not matter.
 */
import { describe, expect, it } from 'vitest'
import { reactive } from 'vue'
import { createURLFromPath, parentPath } from '#common/paths.ts'
import { copy } from './copy.ts'
import { transformURL } from '../medias/embeds.ts'
import { extractArr, move, roundToDec } from './lists.ts'
import { safeLink } from './links.ts'
import { createPath, decomposePath, getFilenameWithoutExt } from './paths.ts'
import { twoStringsMatch, twoStringsSearch } from './strings.ts'

/** One row a case: what goes in, what comes out. */
function table<In, Out>(name: string, work: (input: In) => Out, cases: [In, Out][]) {
  // A row is spread over the two parameters, and `%j` prints both as JSON in the name of the test.
  // `toEqual` compares by content and passes over keys that are undefined, so a helper may return
  // such keys without failing here.
  it.each(cases)(`${name}: %j → %j`, (input, output) => expect(work(input)).toEqual(output))
}

describe('paths', () => {
  // Slugs are encoded whole: the "%" of "x%2F" becomes "%25", so that it cannot turn into a slash
  // when the address is decoded. The last rows begin with what browsers would read as another
  // host, since they drop tabs and take a backslash for a slash. Of such a beginning a single
  // slash stays.
  table('address of a page', createURLFromPath, [
    ['spaces/atelier', '/+atelier'],
    ['spaces/atelier/projects', '/+atelier/projects'],
    ['spaces/atelier/projects/robots', '/+atelier/robots'],
    ['spaces/s/projects/school-events/publications/p', '/+s/school-events/publications/p'],
    ['spaces/web-pages/projects/co-authors', '/+web-pages/co-authors'],
    ['spaces/projects/projects/projects', '/+projects/projects'],
    ['authors/team-b', '/@team-b'],
    ['pages/terms', '/p/terms'],
    ['events/fair', '/#fair'],
    ['spaces/s/projects/x%2F..%2Fa.html', '/+s/x%252F..%252Fa.html'],
    ['spaces/s/projects/x\\.\t.\\a?b#c', '/+s/x%5C.%09.%5Ca%3Fb%23c'],
    ['authors', 'authors'],
    ['404', '404'],
    ['\t/\\example.org/a', '/example.org/a'],
    ['..//example.org', '../example.org'],
  ])
  // What follows the project, here a publication and its file, is left out, and a path of another
  // kind gives no slugs at all.
  table('slugs', decomposePath, [
    ['spaces/s', { space_slug: 's' }],
    ['spaces/s/projects/p/publications/x/m.meta.txt', { space_slug: 's', project_slug: 'p' }],
    ['authors/a', { author_slug: 'a' }],
    ['chats/c', {}],
  ])
  // An author goes before a space when both are given. A project alone has no path, as it can only
  // lie in a space.
  table('path of slugs', createPath, [
    [{ author_slug: 'a', space_slug: 's' }, 'authors/a'],
    [{ space_slug: 's', project_slug: 'p' }, 'spaces/s/projects/p'],
    [{ project_slug: 'p' }, false],
  ])
  table('parent', parentPath, [
    ['spaces/s', 'spaces'],
    ['spaces', '.'],
    ['', '.'],
  ])
  // Only the last ending goes, so "archive.tar.gz" keeps its ".tar".
  table('name without ending', getFilenameWithoutExt, [
    ['archive.tar.gz', 'archive.tar'],
    ['noext', ''],
  ])
})

describe('lists', () => {
  // `move` changes the list it is given, so each case begins with a new one. The second number is
  // the place the item has afterwards: from 0 to 2, "a" is taken out of "abcd" and put at place 2
  // of "bcd", which gives "bcad".
  const moved = ([from, to]: [number, number]) => {
    const list = ['a', 'b', 'c', 'd']
    move(list, from, to)
    return list.join('')
  }
  table('move', moved, [
    [[0, 2], 'bcad'],
    [[3, 1], 'adbc'],
    [[1, 1], 'abcd'],
  ])
  // 1.005 is stored as a little less than that, and 1.005 * 100 is 100.49999999999999, so plain
  // rounding would give 1 instead of 1.01. Halves go up, also below zero: -1.5 becomes -1.
  table('round', ([number, decimals]: [number, number]) => roundToDec(number, decimals), [
    [[1.005, 2], 1.01],
    [[2.675, 2], 2.68],
    [[1.45, 1], 1.5],
    [[-1.5, 0], -1],
  ])
  it('gathers the distinct texts of a field', () => {
    const folders = [
      { $admins: 'everyone' },
      { $admins: ['authors/b', 'authors/a'] },
      {},
      { $admins: 5 },
      { $admins: ['authors/a', { odd: 1 }] },
    ]
    // A single text counts like a list of one, while a missing field, a number and an object
    // within a list are passed over. "authors/a" comes twice and is kept once, and the result is
    // sorted, not in the order of the folders.
    expect(extractArr(folders, '$admins')).toEqual(['authors/a', 'authors/b', 'everyone'])
  })
})

it('searches without minding accents and capitals', () => {
  expect(twoStringsSearch('Grand Musée', 'MUSEE')).toBe(true)
  expect(twoStringsMatch('Élève', 'ele')).toBe(true)
  // A match must begin the text: "atelier" stands inside "Grand Atelier", which is enough for a
  // search but not here.
  expect(twoStringsMatch('Grand Atelier', 'atelier')).toBe(false)
  // Every text begins with an empty one, even a missing text, which counts as empty.
  expect(twoStringsMatch(undefined, '')).toBe(true)
})

it('copies reactive records without sharing anything', () => {
  const source = reactive({ list: [{ at: new Date(0) }], none: null })
  const twin = copy(source)
  // The date is changed in place and the list grows only after the copy. If the twin shared either
  // of them, it would now show the year 2000 or a second entry.
  source.list[0]!.at.setFullYear(2000)
  source.list.push({ at: new Date() })
  expect(twin.list).toEqual([{ at: new Date(0) }])
})

describe('links from outside', () => {
  // Browsers skip blanks before an address and don't mind capitals in its scheme, so "
  // jAvascript:" would run like "javascript:" and has to be refused as well.
  table('link', safeLink, [
    ['https://example.org/a', 'https://example.org/a'],
    ['mailto:ana@example.org', 'mailto:ana@example.org'],
    ['javascript:alert(1)', undefined],
    [' jAvascript:alert(1)', undefined],
    ['data:text/html,<script>', undefined],
    ['', undefined],
    [undefined, undefined],
  ])
})

describe('embeds', () => {
  const youtube = (id: string, rest = '') =>
    `https://www.youtube-nocookie.com/embed/${id}?autoplay=false&iv_load_policy=3&modestbranding=1&playsinline=1&showinfo=0&rel=0&enablejsapi=1${rest}`
  // `Object.values` relies on the kind being set before the address in the result. A start of 0 is
  // left out, "1m30s" becomes 90 seconds, and the name of the parameter may be a capital "T". A
  // page without a film, such as a channel, keeps its address. The host decides on the kind, not a
  // word in the path, so "example.org/vimeo" is "any".
  table('player', (url: string) => Object.values(transformURL({ url })), [
    ['youtu.be/dQw4w9WgXcQ?t=42', ['youtube', youtube('dQw4w9WgXcQ', '&start=42')]],
    ['https://youtu.be/dQw4w9WgXcQ?t=0', ['youtube', youtube('dQw4w9WgXcQ')]],
    ['https://www.youtube.com/watch?v=dQw4w9WgXcQ&T=1m30s', ['youtube', youtube('dQw4w9WgXcQ', '&start=90')]],
    ['https://www.youtube.com/shorts/dQw4w9WgXcQ?feature=share', ['youtube', youtube('dQw4w9WgXcQ')]],
    ['https://www.youtube.com/live/dQw4w9WgXcQ', ['youtube', youtube('dQw4w9WgXcQ')]],
    ['https://www.youtube.com/@channel', ['youtube', 'https://www.youtube.com/@channel']],
    ['https://scratch.mit.edu/projects/12/', ['scratch', 'https://scratch.mit.edu/projects/12/embed']],
    ['https://scratch.mit.edu/projects/12/editor/', ['scratch', 'https://scratch.mit.edu/projects/12/embed']],
    [
      'https://www.tinkercad.com/things/abc12-my-thing',
      ['tinkercad', 'https://www.tinkercad.com/embed/abc12'],
    ],
    ['example.org/vimeo', ['any', 'http://example.org/vimeo']],
  ])
  // The pattern cuts off everything up to the last slash and the options of the player, so that
  // only the number of the film and its hash are compared. The hash may come in the path or as
  // `h`, and ends up as `&h=` either way.
  table(
    'Vimeo film',
    (url: string) => transformURL({ url }).src.replace(/^.*\/|\?autoplay.*playsinline=true/g, ''),
    [
      ['https://vimeo.com/channels/staff/76979871', '76979871'],
      ['https://vimeo.com/showcase/12/video/76979871#t=5', '76979871'],
      ['https://vimeo.com/76979871/8272103f6e', '76979871&h=8272103f6e'],
      ['https://player.vimeo.com/video/76979871?h=8272103f6e&dnt=1', '76979871&h=8272103f6e'],
    ],
  )
})
