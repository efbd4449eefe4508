/*
 * Starts many `changeList` calls on one list field of a view in the same tick and checks, from the
 * stored record, which entries were kept and in what order. Calls of `notices.emit` are counted as
 * a measure of how many separate writes took place, so a low bound proves that waiting changes
 * were joined. The content is set up afresh, since each expected list holds nothing but what its
 * own test drew. `draw` sends one change and `drawn` reads the ids back from the record.
 */
import { writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { CodedError } from '#common/errors.ts'
import type { EntryChange } from '#common/list-changes.ts'
import type { ChangeNotices } from '#common/notices.ts'
import { notices } from '../../notices.ts'
import { workFor } from '../disk/queues.ts'
import { changeList, readFileMeta, removeFile, updateFile } from '../file.ts'
import { createFolder } from '../folder.ts'
import { getPathToMeta } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'

const project = 'spaces/s/projects/p'
const path_to_meta = `${project}/publications/map/view.meta.txt`
type Told = ChangeNotices['fileUpdated']
const field = 'map_geom_features'

useTestContent(async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's' } })
  await createFolder({ path_to_type: 'spaces/s/projects', data: { requested_slug: 'p' } })
  await createFolder({ path_to_type: `${project}/publications`, data: { requested_slug: 'map' } })
  await writeFile(getPathToMeta(path_to_meta), 'section_title = "View"')
})

/**
 * Null as `fields` removes the entry, while undefined still gives the default line, as the refused
 * `b` below relies on.
 */
const draw = (id: string, fields: object | null = { id, type: 'LineString' }, admit = async () => {}) => {
  const changes = [[id, fields]] as EntryChange[]
  return changeList({ path_to_meta, field, changes, admit })
}
const drawn = async () => ((await readFileMeta(path_to_meta))[field] as { id: string }[]).map(({ id }) => id)

test('what a class draws at once is stored together, and told in that order', async () => {
  const told = vi.spyOn(notices, 'emit')
  const ids = Array.from({ length: 30 }, (_, place) => `line-${place}`)
  // Both last changes touch entries added in the same batch, so they have an effect only if the
  // order of the calls is kept.
  await Promise.all([...ids.map((id) => draw(id)), draw('line-3', { color: 'red' }), draw('line-4', null)])
  expect(await drawn()).toEqual(ids.filter((id) => id !== 'line-4'))
  // The third argument of `emit` carries the changes. They are joined over all calls, since 32
  // changes may take more than one write.
  const changes = told.mock.calls.flatMap((call: unknown[]) => (call[2] as Told).changed_list!.changes)
  expect(changes.map(([id]) => id)).toEqual([...ids, 'line-3', 'line-4'])
  expect(told.mock.calls.length).toBeLessThan(5)
})

test('what can’t be stored keeps nobody else’s drawing from it', async () => {
  const refuse = async () => {
    throw new CodedError('not_allowed')
  }
  const endless = { id: 'endless', coords: Array(300_001).fill('') }
  // each would be written with all names that lead to it: a few letters can make megabytes
  const nested = { id: 'nested', coords: [{}] }
  // Each refusal has accepted neighbours, so an error that spread through the batch would show in
  // their outcomes. `allSettled` keeps the order of `acts`.
  const acts = [
    draw('a'),
    draw('b', undefined, refuse),
    draw('c'),
    draw('endless', endless),
    draw('nested', nested),
    draw('d'),
  ]
  const outcomes = await Promise.allSettled(acts)
  expect(outcomes.map((outcome) => (outcome.status === 'rejected' ? outcome.reason.code : 'ok'))).toEqual([
    'ok',
    'not_allowed',
    'ok',
    'record_too_long',
    'field_not_in_schema',
    'ok',
  ])
  expect(await drawn()).toEqual(['a', 'c', 'd'])
})

test('what a class draws stays together also when one of them can’t be stored', async () => {
  // `spyOn` hands back a spy that is already in place, so its earlier calls are cleared before
  // counting.
  const told = vi.spyOn(notices, 'emit').mockClear()
  // The failing change is sent first and thus waits in one line with the 31 others.
  const endless = draw('endless', { id: 'endless', coords: Array(300_001).fill('') })
  const ids = Array.from({ length: 30 }, (_, place) => `line-${place}`)
  const [outcome] = await Promise.allSettled([endless, ...ids.map((id) => draw(id)), draw('line-9', null)])
  expect(outcome).toMatchObject({ status: 'rejected', reason: { code: 'record_too_long' } })
  expect(await drawn()).toEqual(ids.filter((id) => id !== 'line-9'))
  expect(told.mock.calls.length).toBeLessThan(10)
})

test.each([
  ['whose makers were thrown out', 'Point', 'not_allowed'],
  ['that can’t be read back', ',0='.repeat(5001), 'record_too_long'],
])('hundreds of drawings %s hold up nobody for long', async (_which, type, code) => {
  // One spy serves all 300 draws, so its calls can be counted together. In the second case it
  // admits them, and the length refuses them.
  const admit = vi.fn(async () => {
    if (code === 'not_allowed') throw new CodedError(code)
  })
  const late = Array.from({ length: 300 }, (_, place) => draw(`${place}`, { id: `${place}`, type }, admit))
  const [outcomes] = await Promise.all([Promise.allSettled(late), draw('a')])
  for (const outcome of outcomes) expect(outcome).toMatchObject({ reason: { code } })
  expect(await drawn()).toEqual(['a'])
  // once each, and not each time after the whole view was written out anew
  expect(admit.mock.calls.length).toBeLessThan(400)
})

test('a class draws together while somebody among them sends what a view has no room for', async () => {
  const odd = (id: string, signs: number) => draw(id, { id, type: ',0='.repeat(signs) })
  // This takes 4990 signs. Each odd drawing below would add 100, and 5090 are too many for one
  // view, though 4990 alone are accepted.
  await odd('full', 4990)
  const told = vi.spyOn(notices, 'emit').mockClear()
  const ids = Array.from({ length: 30 }, (_, place) => `line-${place}`)
  const inSchool = (id: string, work: () => Promise<unknown>) => workFor(['school', id], work)
  const strange = ids.map((id) => inSchool(`odd-${id}`, () => odd(`odd-${id}`, 100)))
  // The handlers are attached before the next await, as these promises reject while the others are
  // still being stored.
  const outcomes = Promise.allSettled(strange)
  await Promise.all(ids.map((id) => inSchool(id, () => draw(id))))
  for (const outcome of await outcomes) expect(outcome).toMatchObject({ reason: { code: 'record_too_long' } })
  expect(await drawn()).toEqual(['full', ...ids])
  expect(told.mock.calls.length).toBeLessThan(5)
  // what makes room is stored also then
  await Promise.all([draw('full', null), ...ids.map((id) => odd(`odd-${id}`, 4990).catch(() => {}))])
  // Two of the odd drawings would make 9980 signs, so most must fail even with `full` gone. Their
  // errors are swallowed, and the removal alone is checked.
  expect(await drawn()).not.toContain('full')
})

test('whoever draws on a view doesn’t wait for all who change its title', async () => {
  let titles = 0
  const rename = async (section_title: string) => {
    await workFor(['school', section_title], () => updateFile({ path_to_meta, data: { section_title } }))
    titles++
  }
  // All thirty changes of the title are started before the drawing, which would come last in a
  // plain queue.
  const renamed = Promise.all(Array.from({ length: 30 }, (_, place) => rename(`${place}`)))
  await workFor(['school', 'ada'], () => draw('a'))
  expect(titles).toBeLessThan(5)
  await renamed
  expect(await drawn()).toEqual(['a'])
})

test('whoever changes the title of a view doesn’t wait for all who draw on it', async () => {
  const told = vi.spyOn(notices, 'emit').mockClear()
  // Each person sends the next drawing once the last is stored, so the line stays filled through
  // 600 drawings.
  const drawAgain = async (id: string) => {
    for (let n = 0; n < 20; n++) await workFor(['school', id], () => draw(`${id}-${n}`))
  }
  const drawing = Promise.all(Array.from({ length: 30 }, (_, place) => drawAgain(`${place}`)))
  // The title is sent only when drawing is under way, since otherwise it could simply be first.
  await vi.waitUntil(() => told.mock.calls.length > 0, { interval: 1 })
  const data = { section_title: 'Our trip' }
  await workFor(['school', 'ada'], () => updateFile({ path_to_meta, data }))
  expect(told.mock.calls.length).toBeLessThan(5)
  await drawing
})

test('of what a class draws on a view that is almost full, all that has room is stored', async () => {
  const odd = (id: string, type: string) => draw(id, { id, type })
  await odd('full', ',0='.repeat(4990))
  const ids = Array.from({ length: 30 }, (_, place) => `${place}`)
  await Promise.allSettled(ids.flatMap((id) => [odd(`odd-${id}`, ',0='), odd(`line-${id}`, 'LineString')]))
  const stored = await drawn()
  // 4990 signs and nine single ones make 4999. The other 21 are refused, while every plain line
  // between them is stored.
  expect(stored.filter((id) => id.startsWith('odd'))).toHaveLength(9)
  expect(stored.filter((id) => id.startsWith('line'))).toHaveLength(30)
  // the same of what every drawing takes
  await odd('lines', '='.repeat(194_500))
  await Promise.allSettled(ids.flatMap((id) => [odd(`a-${id}`, 'Point'), odd(`b-${id}`, 'Point')]))
  // `stored` counts 1 + 9 + 30 = 40, so more than 75 means `lines` and at least 35 of the sixty
  // points.
  expect((await drawn()).length).toBeGreaterThan(stored.length + 35)
})

test('a view holds all the lines that a class draws by hand in a morning', async () => {
  const coords = Array.from({ length: 200_000 }, (_, place) => [place / 1e6, 45.5])
  await draw('line', { id: 'line', type: 'LineString', coords })
  const [line] = (await readFileMeta(path_to_meta))[field] as { coords: number[][] }[]
  // Comparing the length and the last point shows a list that was cut short without comparing
  // 200,000 pairs.
  expect([line!.coords.length, line!.coords.at(-1)]).toEqual([coords.length, coords.at(-1)])
})

test('nobody waits for ever for a view that is gone, and no other field is taken for a list', async () => {
  await removeFile({ path_to_meta })
  const outcomes = await Promise.allSettled([draw('a'), draw('b')])
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  for (const field of ['$authors', 'modules_list']) {
    // The list of changes is empty, so the refusal comes from the name of the field alone.
    const wrong = changeList({ path_to_meta, field, changes: [], admit: async () => {} })
    await expect(wrong).rejects.toMatchObject({ code: 'field_not_in_schema' })
  }
})
