/*
 * Checks how records are stored as TOML, read back and kept from holding up everything else. What
 * a meta file can hold must come back equal, and what could not be read back is refused. Long
 * records take turns by length, which the tests observe through the order of finished work, the
 * time lost and the number of records held at once. Texts with too many signs must fail before
 * they are parsed. At the end a second process is killed while it saves in a loop, and the file
 * must still be whole.
 */
import { spawn } from 'node:child_process'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { setImmediate as nextRound, setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { isAside } from './disk/aside.ts'
import { takeTurns, workFor } from './disk/queues.ts'
import { alone, parseMeta, readMetaFile, saveMetaAtPath, toToml, writtenOut } from './meta-file.ts'
import { getPathToUserContent } from './paths.ts'
import { useTestContent } from './testing/setup.ts'

useTestContent()

test('every value comes back; what a meta file cannot hold is left out', async () => {
  const meta = {
    $date_created: new Date('2026-03-13T10:04:06.123Z'),
    text: 'Élan "vert"\n\t\\ \u0000 😀 # = [x]',
    numbers: [0, -1.5, 1e21, 2 ** 53 + 2],
    $location: { latitude: 0.1, zoom: 3, deep: { 'odd key': [] } },
    notes_list: [{ a: 1 }, { list: [{ b: [] }, {}] }],
    yes: false,
    empty: '',
  }
  // 8e15 milliseconds is still a valid JavaScript date, but lies far beyond the year 9999, the
  // last that TOML's four digits can express.
  const unstorable = { gone: null, none: undefined, never: new Date(NaN), far: new Date(8e15), work: () => 1 }
  // Inside a list, `null` goes without leaving a gap, while a record that loses its only field
  // stays as an empty one: three items become `[1, {}]`.
  await saveMetaAtPath({ relative_path: '.', meta: { ...meta, ...unstorable, list: [null, 1, { a: null }] } })
  expect(await readMetaFile('meta.txt')).toStrictEqual({ ...meta, list: [1, {}] })
})

test('whatever people write can be read back, in names as well', () => {
  const signs = [
    ...'a1.-_$ =\'"\\[]{}#,\n\r\t\0\x7f\x85\u2028\ufeff😀',
    '',
    '"""',
    "'''",
    '\\u0031',
    '2026-01-01',
    'inf',
    '1e5',
  ]
  for (const one of signs)
    for (const other of signs) {
      const text = one + other
      // The dot keeps pairs such as `1` and `1` from making a whole number, since numbers as names
      // are dropped and the record would not come back equal.
      const name = `${text}.`
      const record = { text, [name]: text, list: [{ [name]: { [name]: [text, [], { [name]: {} }] } }, {}] }
      expect(parseMeta(toToml(record))).toEqual(record)
    }
})

test('while many long records are read and written, everything else has half of the time', async () => {
  // `storedLength` estimates about 476 kB for this, more than eight times `long`, so each save
  // goes into the fourth line and takes turns with the three shorter ones.
  const meta = { list: Array.from({ length: 14_000 }, () => ({ a: 1 })) }
  let is_over = false
  const long = Array.from({ length: 4 }, async (_, n) => {
    await saveMetaAtPath({ relative_path: '.', file_slug: `${n}.meta.txt`, meta })
    return workFor([`${n}`], () => readMetaFile(`${n}.meta.txt`))
  })
  const all = Promise.all(long).finally(() => (is_over = true))
  const began = performance.now()
  let kept_waiting = 0
  for (let last = began; !is_over; last = performance.now()) {
    await nextRound()
    // Rounds of up to 5 ms count as no delay; of one that takes 40 ms, 35 are added.
    kept_waiting += Math.max(0, performance.now() - last - 5)
  }
  await all
  // `alone` rests for as long as it worked, which makes about half; the rest up to 0.85 is slack
  // for a busy machine.
  expect(kept_waiting / (performance.now() - began)).toBeLessThan(0.85)
})

test('a map waits for no crowd at the same address with far longer ones', async () => {
  const done: string[] = []
  const read = (person: string, size: number) =>
    workFor(['school', person], () => alone(size, () => void done.push(person)))
  // 4,000,000 is 80 times `long`, which gives the seventh line, and 100,000 gives the second. Only
  // the first of the crowd leaves its own line to compete with shorter work, so few can finish
  // before Ana.
  const crowd = Array.from({ length: 30 }, (_, n) => read(`authors/${n}`, 4_000_000))
  await Promise.all([...crowd, read('authors/ana', 100_000)])
  expect(done.indexOf('authors/ana')).toBeLessThan(3)
})

test('nor for a crowd that has records of all lengths', async () => {
  let before_ana = 0
  let is_done = false
  const read = (person: string, size: number) =>
    workFor(['school', person], () =>
      alone(size, () => {
        if (person === 'authors/ana') is_done = true
        else if (!is_done) before_ana += size
      }),
    )
  // Ten records of each of nine lengths, from 60,000 up to 15,360,000 bytes. The limit below is
  // less than one of the longest, so none of those may come before Ana, who shares the first line
  // with the shortest.
  const crowd = Array.from({ length: 90 }, (_, n) => read(`authors/${n}`, 60_000 * 2 ** (n % 9)))
  await Promise.all([...crowd, read('authors/ana', 60_000)])
  expect(before_ana).toBeLessThan(10_000_000)
})

test('of many long records that are changed at once at one address, few are in memory', async () => {
  const meta = { text: 'x'.repeat(60_000) }
  const names = Array.from({ length: 24 }, (_, n) => `${n}.meta.txt`)
  for (const file_slug of names) await saveMetaAtPath({ relative_path: '.', file_slug, meta })
  let [held, most] = [0, 0]
  // A record counts as held from the moment it is read until its text is made, so reading must not
  // run far ahead of writing.
  async function change(file_slug: string) {
    const meta = await readMetaFile(file_slug)
    most = Math.max(most, ++held)
    await writtenOut(meta)
    held--
  }
  const changeBy = (person: string, name: string) =>
    workFor(['school', person], () => takeTurns(name, () => change(name)))
  // The twelve odd places all belong to Ana and the twelve even ones to a different pupil each:
  // the limit must hold for one busy person as well as for a crowd.
  await Promise.all(names.map((name, place) => changeBy(place % 2 ? 'ana' : `pupil ${place}`, name)))
  expect(most).toBeLessThan(8)
})

test('an emptied record is no record: a private folder would open to everybody', async () => {
  // Nothing at all and bare line breaks are valid TOML without fields, so only the check for an
  // empty record refuses them; zeros are not valid TOML.
  for (const rest of ['', '\n'.repeat(40), '\0'.repeat(40)]) {
    await writeFile(getPathToUserContent('meta.txt'), rest)
    await expect(readMetaFile('meta.txt')).rejects.toThrow("meta.txt can't be read")
  }
})

test('a record that could not be read back is refused', () => {
  let deep: unknown = 1
  for (let level = 0; level < 3000; level++) deep = { deep }
  expect(() => toToml({ deep })).toThrow()
})

test('a text that unfolds into a million values is not even read', () => {
  expect(() => parseMeta(`list = [${'{},'.repeat(500_000)}]`)).toThrow('values')
  expect(() => parseMeta(`${'a.'.repeat(500_000)}a = 1`)).toThrow('values')
  // 500 dots are far below the 200,000 that `demandFew` lets pass, so here the limit of 200 levels
  // has to refuse.
  expect(() => parseMeta(`${'a.'.repeat(500)}a = 1`)).toThrow('levels')
  expect(() => parseMeta(`caption = "${'\\n'.repeat(500_000)}"`)).toThrow('values')
  // As long as the caption before it, but without backslashes: signs are counted, not letters.
  expect(parseMeta(`caption = "${'a '.repeat(500_000)}"`).caption).toHaveLength(1_000_000)
})

test('numbers in the place of names, each of which takes kilobytes, are neither stored nor read', () => {
  expect(toToml({ pages: [{ 1000: 1, a: 1 }] })).not.toContain('1000')
  expect(parseMeta('pages = [{ 1000 = 1, a = 1 }]')).toEqual({ pages: [{ a: 1 }] })
  // thousands end the server while they are read
  const names = ['1000', "'1000'", '"\\u0031000"', '1000 .1000 .1000', '1000.a', 'a.1000.1b']
  // 6000 repetitions exceed the 5000 numbers that may stand as names; the variants hide them in
  // quotes, escapes, spaces and dotted names.
  for (const name of names)
    expect(() => parseMeta(`pages = [${`{ ${name} = 1 },`.repeat(6000)}]`)).toThrow('values')
  for (const head of ['[a#.1000] # a', '[a#.1000.1b]', '[[a#.1000]]']) {
    // Only the first `#` is replaced: `[a#.1000] # a` becomes `[a7.1000] # a`, where the second
    // one begins a TOML comment.
    const heads = Array.from({ length: 6000 }, (_, n) => `${head.replace('#', String(n))}\n`)
    expect(() => parseMeta(heads.join(''))).toThrow('values')
  }
})

test('a record may hold thousands of numbered lines, pictures and points', () => {
  // All of this resembles numbers used as names, but must not count as such: in `[7.5, 7]` a comma
  // follows the decimals, so the dot belongs to a value.
  const record = {
    caption: '7. Milch\n<p style="margin: 1.5px">4 + 3 = 7</p>\n'.repeat(10_000),
    modules_list: Array.from({ length: 10_000 }, (_, n) => `${n}.jpg.meta.txt`),
    points: Array.from({ length: 10_000 }, (_, n) => [n + 0.5, n]),
  }
  expect(parseMeta(toToml(record))).toEqual(record)
})

test('a process killed while it writes leaves a whole file', async () => {
  // The same `n` stands at the beginning and the end with 300,000 letters between, so a file that
  // was cut off or mixed from two saves would show.
  const script = `
    import { runtime } from ${JSON.stringify(new URL('../runtime.ts', import.meta.url).href)}
    import { saveMetaAtPath } from ${JSON.stringify(new URL('./meta-file.ts', import.meta.url).href)}
    runtime.pathToUserContent = ${JSON.stringify(getPathToUserContent('.'))}
    for (let n = 1; ; n++) await saveMetaAtPath({ relative_path: '.', meta: { n, text: 'x'.repeat(300_000), end: n } })
  `
  for (let round = 0; round < 4; round++) {
    const writer = spawn(process.execPath, ['--input-type=module-typescript', '-e', script], {
      stdio: 'inherit',
    })
    while (!(await readFile(getPathToUserContent('meta.txt'), 'utf8')).startsWith('n =')) await pause(5)
    // A random 20 to 80 ms, so that the moment of the kill differs between rounds.
    await pause(20 + Math.random() * 60)
    const ended = new Promise((done) => writer.on('exit', done))
    writer.kill('SIGKILL')
    await ended
    const { n, end } = parseMeta(await readFile(getPathToUserContent('meta.txt'), 'utf8'))
    expect(end).toBe(n)
  }
  // A killed save may leave its unfinished file behind, but only under a name that `isAside`
  // recognizes.
  const visible = (await readdir(getPathToUserContent('.'))).filter((name) => !isAside(name))
  expect(visible).toEqual(['meta.txt'])
})
