import sharp from 'sharp'
import { expect, test } from 'vitest'
import { useClass } from '../support/class.ts'
import { exportPublication } from '../support/exports.ts'
import { overlap, placesOfColour, wordsOfPages } from '../support/printed.ts'

const here = useClass()

const words = (name: string) => Array.from({ length: 80 }, (_, place) => `${name}${place}`)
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

  const add = async (source_medias: object[]) => {
    const module = { module_type: 'mosaic', source_medias, location: { longitude: 4, latitude: 45 } }
    return (await admin.post(`${path}/_upload`, module)).body.meta_filename as string
  }
  const write = async (name: string) => {
    const text = await admin.upload(`${path}/_upload`, `${name}.txt`, `<p>${words(name).join(' ')}</p>`)
    return add([{ meta_filename: text.body.meta_filename }])
  }
  const modules_list = [
    await write('before'),
    await add([{ meta_filename_in_project: media.meta_filename }]),
    await write('after'),
  ]
  const chapter = await admin.post(`${path}/_upload`, { section_title: 'Garden', modules_list, ...view })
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
      expect(Math.max(...found.map(({ right }) => right))).toBeLessThan(pages[0]!.width - 30)
    }

    const photos = await placesOfColour(pdf, red)
    expect(photos.filter(Boolean)).toHaveLength(1)
    const page = photos.findIndex(Boolean)
    const photo = photos[page]!
    expect((photo.bottom - photo.top) / (photo.right - photo.left)).toBeCloseTo(16 / 9, 1)
    expect(pages[page]!.words.filter((word) => overlap(word, photo))).toEqual([])
  },
)
