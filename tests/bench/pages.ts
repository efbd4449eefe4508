/*
 * Prepares content for a page, has it visited on a tablet beside its plain twin, and turns the
 * visits into figures. `slownessOf` and `requestsOf` only wrap a page: nothing is prepared or
 * measured until the function they return is called. Both reach the visits through `visit`, so
 * whichever comes first pays for the work.
 */
import { login } from '../support/api.ts'
import type { TestServer } from '../support/server.ts'
import { ratio, type Result } from './compare.ts'
import { makeGallery, photo } from './content.ts'
import { visitOnTablet, type Visits } from './tablet.ts'

type Page = (bench: { server: TestServer }) => Promise<Visits>

/** Measured once for both figures that are read from it. */
const visits = new Map<string, Promise<Visits>>()
function visit({ url }: TestServer, address: string, prepare: () => Promise<unknown>) {
  // The promise is kept, not its outcome, so a second caller can join a visit still under way, and
  // a failure is kept too. The address alone is the key: use one server per process.
  const measured = visits.get(address) ?? prepare().then(() => visitOnTablet(url, address))
  visits.set(address, measured)
  return measured
}

export const homePage: Page = ({ server }) =>
  visit(server, '/', async () => {
    const admin = await login(server.url)
    await admin.patch('', {
      name_of_instance: 'Our school',
      presentation_of_instance: '<p>What we make.</p>',
    })
    const picture = await photo(640, 480)
    for (let number = 0; number < 6; number++) {
      const requested_slug = `class-${number}`
      await admin.post('spaces/_create', { title: `Class ${number}`, requested_slug, $status: 'public' })
      const cover = new FormData()
      cover.append('file', new Blob([picture]), 'cover.jpg')
      await admin.patch(`spaces/${requested_slug}?cover`, cover)
    }
  })

/**
 * The panes travel in the query as JSON, hence the encoding.
 */
const library = encodeURIComponent(JSON.stringify([{ type: 'collect', size: 100 }]))
export const projectPage: Page = ({ server }) =>
  visit(server, `/+bench/gallery-0?projectpanes=${library}`, () => makeGallery(server.content, 300))

/** How much longer a page takes than its plain twin: the worse of the first visit and the next. */
export function slownessOf(page: Page) {
  return async (bench: { server: TestServer }): Promise<Result> => {
    const results = Object.entries(await page(bench)).map(([turn, { ours, bare }]) => ({
      turn,
      ...ratio(ours.time, bare.time),
    }))
    const detail = results.map(({ turn, figure, detail }) => `${turn} ${figure.toFixed(2)} ×: ${detail}`)
    // With 300 ms against 200 and then 150 against 75, the ratios are 1.50 and 2.00, and the
    // figure is 2.
    return { figure: Math.max(...results.map(({ figure }) => figure)), unit: '×', detail: detail.join('; ') }
  }
}

export function requestsOf(page: Page, turn: keyof Visits) {
  return async (bench: { server: TestServer }): Promise<Result> => {
    const { ours, bare } = (await page(bench))[turn]
    // The figure is our own count, not a ratio; the plain page's count appears only in the detail.
    return { figure: ours.requests, unit: 'requests', detail: `the plain page needs ${bare.requests}` }
  }
}
