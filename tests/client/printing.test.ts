/*
 * Prints publications to PDF and reads the result back as words with their places and as the spot
 * where a given colour was painted. Words are numbered and pictures are flat colours, so a lost,
 * doubled or covered piece shows as a wrong list, a wrong count or an overlap. A story, a map and
 * a book in two formats go through this check. The last test makes a book that cannot be printed
 * and follows the failure from the export dialog to the chapter, then once more in French.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { useClass } from '../support/class.ts'
import { makeBook } from '../support/books.ts'
import { endOfExport, exportPublication } from '../support/exports.ts'
import { overlap, placesOfColour, wordsOfPages } from '../support/printed.ts'

const here = useClass()

/**
 * `words('before')` gives before0 to before79. The uploaded text and the expected list both come
 * from here, so one comparison finds missing words as well as wrong order.
 */
const words = (name: string) => Array.from({ length: 80 }, (_, place) => `${name}${place}`)
/**
 * The same colour as the background of the photo in `printed`. Change both together, or the search
 * in the PDF finds no photo.
 */
const red: [number, number, number] = [220, 30, 30]

/** An upright photo between two texts, in a publication that shows chapters one below the other. */
async function printed(template: string, view: object = {}) {
  const { admin } = here
  const project = await here.makeProject()
  const upright = sharp({ create: { width: 1080, height: 1920, channels: 3, background: 'rgb(220,30,30)' } })
  const photo = Buffer.from(await upright.png().toBuffer())
  const { body: media } = await admin.upload(`${project}/_upload`, 'upright.png', photo)
  const path = `${project}/publications/print`
  await admin.post(`${project}/publications/_create`, { title: 'P', requested_slug: 'print', template })

  // Returns the name under which the new module was stored, since the chapter refers to its
  // modules by name. On the map, the location is what gives a module its numbered pin; a story
  // prints no numbers for the same modules.
  const add = async (source_medias: object[]) => {
    const module = { module_type: 'mosaic', source_medias, location: { longitude: 4, latitude: 45 } }
    return (await admin.post(`${path}/_upload`, module)).body.meta_filename as string
  }
  const write = async (name: string) => {
    const text = await admin.upload(`${path}/_upload`, `${name}.txt`, `<p>${words(name).join(' ')}</p>`)
    return add([{ meta_filename: text.body.meta_filename }])
  }
  // The order of this list is the order on paper: text, photo, text. The photo therefore has words
  // on both sides that it could cover.
  const modules_list = [
    await write('before'),
    await add([{ meta_filename_in_project: media.meta_filename }]),
    await write('after'),
  ]
  const chapter = await admin.post(`${path}/_upload`, { section_title: 'Garden', modules_list, ...view })
  // The chapter has to be posted first, because the list needs the name that the answer brings.
  await admin.patch(path, { sections_list: [{ meta_filename: chapter.body.meta_filename }] })
  return exportPublication(here, path, { recipe: 'pdf' })
}

test.each(['story_with_sections', 'cartography'])(
  'a printed %s holds every word and the whole of an upright photo, and nothing lies on anything',
  async (template) => {
    const pdf = await printed(template)
    const pages = await wordsOfPages(pdf)
    for (const name of ['before', 'after']) {
      const found = pages.flatMap((page) => page.words.filter(({ text }) => text.startsWith(name)))
      expect(found.map(({ text }) => text)).toEqual(words(name))
      // Words that run out of their column are still found in the PDF, so their place is checked
      // too: the rightmost one must end more than 30 units before the edge of the page.
      expect(Math.max(...found.map(({ right }) => right))).toBeLessThan(pages[0]!.width - 30)
    }

    // Each text of a map bears the number of its pin.
    const numbers = pages.flatMap(({ words }) => words.filter(({ text }) => /^\d$/.test(text)))
    // Three modules make the pins 1, 2 and 3. Numbered words such as before7 don't count here, as
    // the pattern wants a lone digit.
    expect(numbers.map(({ text }) => text)).toEqual(template === 'cartography' ? ['1', '2', '3'] : [])

    const photos = await placesOfColour(pdf, red)
    // There is one entry for each page, empty where the colour is missing. A photo that is cut in
    // two by a page break or printed twice would fill two entries.
    expect(photos.filter(Boolean)).toHaveLength(1)
    const page = photos.findIndex(Boolean)
    const photo = photos[page]!
    // 1920 / 1080 is about 1.78, and one digit of precision lets pass what is less than 0.05 away.
    // A photo cropped to a square would give 1.
    expect((photo.bottom - photo.top) / (photo.right - photo.left)).toBeCloseTo(16 / 9, 1)
    expect(pages[page]!.words.filter((word) => overlap(word, photo))).toEqual([])
  },
)

/** What is hard to divide among pages; each picture has a colour of its own. */
test.each([
  ['upright', 148, 210],
  ['wide', 297, 210],
])(
  'a printed book, %s, holds every word and picture once, and nothing lies on anything',
  async (_form, page_width, page_height) => {
    const { admin } = here
    const project = await here.makeProject()
    // Each line holds width, height, red, green and blue. `cover` has to stay last: the cover is
    // taken from the end of this list, and the search by colour leaves the last one out.
    const pictures = {
      opening: [900, 1200, 220, 30, 30],
      floated: [900, 900, 30, 160, 30],
      page: [900, 1200, 230, 150, 0],
      plain: [1600, 900, 150, 0, 150],
      high: [900, 1600, 0, 150, 150],
      cover: [1600, 1200, 0, 0, 0],
    } as const
    for (const [name, [width, height, r, g, b]] of Object.entries(pictures)) {
      const photo = sharp({ create: { width, height, channels: 3, background: { r, g, b } } }).png()
      await admin.upload(`${project}/_upload`, `${name}.png`, await photo.toBuffer())
    }
    const source_medias = Object.keys(pictures).map((name) => ({
      meta_filename_in_project: `${name}.png.meta.txt`,
    }))
    // Runs on through all four texts, so no word occurs twice in the book. In the first text the
    // 150 words are w0 to w149, the caption has w150 to w152, and the next 300 begin with w153.
    // Once the texts are built, this is the number of words to be found.
    let count = 0
    const some = (number: number) => Array.from({ length: number }, () => `w${count++}`).join(' ')
    const rows = (number: number) =>
      Array.from({ length: number }, () => `| ${some(2)} | ${some(30)} |`).join('\n')

    const texts = [
      `(image: ../opening.png.meta.txt)\n\n${some(150)}\n\n(image: ../floated.png.meta.txt float: left caption: "${some(3)}")\n\n${some(300)}`,
      `${some(200)}\n\n(image: ../page.png.meta.txt size: full)\n\n${some(400)}\n\n> ${some(90)}`,
      `| pinch | b |\n|---|---|\n${rows(15)}\n\n![](../plain.png.meta.txt)\n\n<p style="display: none">hidden</p>\n\n${some(300)}`,
      `## ${some(2)}\n\n(image: ../high.png.meta.txt)\n\n${some(20)}`,
    ]
    const { path } = await makeBook(
      admin,
      project,
      texts.map((text, place) => ({ text, source_medias, column_count: place === 1 ? 2 : 1 })),
    )
    const cover = { cover_type: 'front', source_medias: source_medias.slice(-1) }
    await admin.upload(`${path}/_upload`, 'cover.txt', 'Hens', cover)

    const size = { page_width, page_height }
    await admin.patch(path, size)
    const pdf = await exportPublication(here, path, { recipe: 'pdf', view_mode: 'book', ...size })
    const pages = await wordsOfPages(pdf)
    // A word may be printed with a capital letter, so both w7 and W7 are taken, and cutting off
    // the first letter makes 7 of either.
    const written = pages.map((page) => page.words.filter(({ text }) => /^w\d+$/i.test(text)))
    // Floats and cells are read in another order.
    const marks = written.flat().map(({ text }) => Number(text.slice(1)))
    // Sorted, the numbers must run from 0 to `count - 1` without a gap or a repetition: a lost
    // word leaves a gap, a word printed twice a double.
    expect(marks.toSorted((one, other) => one - other)).toEqual([...Array(count).keys()])
    // The head of the long table is no numbered word and is counted apart. Repeated on a further
    // page, it would be found twice.
    expect(pages.flatMap(({ words }) => words.filter(({ text }) => text === 'pinch'))).toHaveLength(1)

    for (const [name, [width, height, ...colour]] of Object.entries(pictures).slice(0, -1)) {
      const places = await placesOfColour(pdf, colour as [number, number, number])
      expect(places.filter(Boolean), name).toHaveLength(1)
      const page = places.findIndex(Boolean)
      const photo = places[page]!
      // The picture with `size: full` is not held to its own proportions. The others are: `plain`,
      // for example, must stay near 900 / 1600, about 0.56.
      if (name !== 'page')
        expect((photo.bottom - photo.top) / (photo.right - photo.left), name).toBeCloseTo(height / width, 1)
      expect(
        written[page]!.filter((word) => overlap(word, photo)),
        name,
      ).toEqual([])
    }
    // The first sheet has the title, and below it the picture in the colour of the book.
    const [{ words: title }] = pages as [(typeof pages)[0]]
    const [picture] = await placesOfColour(pdf, [29, 67, 198])
    expect(title.map(({ text }) => text)).toEqual(['Hens'])
    // Places are measured from the top down, so the picture has to reach more than 200 units below
    // the title.
    expect(picture!.bottom - title[0]!.bottom).toBeGreaterThan(200)
  },
)

test('a book of which something is on no page is not printed, and the class learns where and what to do', async () => {
  const project = await here.makeProject()
  // Without line breaks, the 80 words form a single line that is wider than the page, and no page
  // can take its end.
  const long = `<div style="white-space: nowrap">${words('w').join(' ')}</div>`
  const { path, folder, chapters, addText } = await makeBook(here.admin, project, [
    { text: 'hens' },
    { text: long },
  ])
  const page = await here.openPublications(project, { folder, view_mode: 'book' })
  for (const name of ['Share', 'Export']) await page.getByRole('button', { name, exact: true }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Create' }).click()
  const reason = page.getByRole('alert').filter({ hasText: 'Error on chapter 2' })
  // The message comes only after the export has tried to lay out the book, hence the long wait.
  await reason.waitFor({ timeout: 100_000 })
  expect(await reason.innerText()).toMatch(/“w\d+” doesn’t fit on its pages.*Shorten/)
  await dialog.getByRole('button', { name: 'Open the chapter' }).click()
  await page.getByRole('region', { name: 'Untitled' }).waitFor()
  expect(await dialog.count()).toBe(0)

  const place = { column_start: 1, column_end: 2, row_start: 1, row_end: 2 }
  const source_medias = [{ meta_filename: await addText(words('w').join(' ')) }]
  const grid = { section_type: 'grid', grid_areas: [{ id: 'A', ...place, source_medias }] }
  // The second chapter becomes a grid whose only area holds 80 words. The message must now name
  // the area instead of a word.
  await here.admin.patch(`${path}/${chapters[1]}`, grid)
  const { message } = await endOfExport(here, path, { recipe: 'pdf', view_mode: 'book', language: 'fr' })
  // The code is the same in whatever language the export was asked for; only `info` is translated.
  // In the pattern below, `\s` also matches the no-break space that French puts before a colon.
  expect(message.code).toBe('pages_incomplete')
  expect(message.info).toMatch(/^Erreur au chapitre 2\s: le texte de la zone A .* agrandissez/)
})
