/*
 * Sends many simultaneous changes through `changeList` to one view's meta file and checks what is
 * stored, refused and told to others. The setup makes a space, a project and a map with one view;
 * `draw` then sends a single change and `drawn` reads the ids back from disk. The tests expect
 * exact lists, so they rely on a view that starts without drawings. Spied notices show how many
 * changes were gathered into one.
 */
import { appendFile, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { CodedError } from '#common/errors.ts'
import type { EntryChange } from '#common/list-changes.ts'
import type { ChangeNotices } from '#common/notices.ts'
import { notices } from '../../notices.ts'
import { workFor } from '../disk/queues.ts'
import { changeList, readFileMeta, removeFile, updateFile } from '../file.ts'
import { createFolder, removeFolder } from '../folder.ts'
import { getPathToMeta } from '../paths.ts'
import { inTurnOfFile } from '../records/turns.ts'
import { useTestContent } from '../testing/setup.ts'

const project = 'spaces/s/projects/p'
const map = `${project}/publications/map`
const path_to_meta = `${map}/view.meta.txt`
type Told = ChangeNotices['fileUpdated']
const field = 'map_geom_features'

useTestContent(async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's' } })
  await createFolder({ path_to_type: 'spaces/s/projects', data: { requested_slug: 'p' } })
  await makeMap()
})

/**
 * Stands apart from the setup because one test needs a second map at the same address. The meta
 * file is written directly and has no list yet, so the first drawing has to start it.
 */
async function makeMap() {
  await createFolder({ path_to_type: `${project}/publications`, data: { requested_slug: 'map' } })
  await writeFile(getPathToMeta(path_to_meta), 'section_title = "View"')
}

/**
 * Passing `undefined` for `fields` gives the default line, while `null` is passed on and removes
 * the entry.
 */
const draw = (id: string, fields: object | null = { id, type: 'LineString' }, admit = async () => {}) => {
  const changes = [[id, fields]] as EntryChange[]
  return changeList({ path_to_meta, field, changes, admit })
}
/**
 * Throws while the view has no list at all, so something must have been stored before.
 */
const drawn = async () => ((await readFileMeta(path_to_meta))[field] as { id: string }[]).map(({ id }) => id)

test('what a class draws at once is stored together, and told in that order', async () => {
  const told = vi.spyOn(notices, 'emit')
  const ids = Array.from({ length: 30 }, (_, place) => `line-${place}`)
  // The change to `line-3` carries no id, yet the entry keeps its id and its place in the list.
  await Promise.all([...ids.map((id) => draw(id)), draw('line-3', { color: 'red' }), draw('line-4', null)])
  expect(await drawn()).toEqual(ids.filter((id) => id !== 'line-4'))
  const changes = told.mock.calls.flatMap((call: unknown[]) => (call[2] as Told).changed_list!.changes)
  expect(changes.map(([id]) => id)).toEqual([...ids, 'line-3', 'line-4'])
  // 32 changes were sent, so fewer than five notices means that they were stored in groups.
  expect(told.mock.calls.length).toBeLessThan(5)
})

test('what can’t be stored keeps nobody else’s drawing from it', async () => {
  const refuse = async () => {
    throw new CodedError('not_allowed')
  }
  const endless = { id: 'endless', coords: Array(300_001).fill('') }
  const acts = [draw('a'), draw('b', undefined, refuse), draw('c'), draw('endless', endless), draw('d')]
  const outcomes = await Promise.allSettled(acts)
  expect(outcomes.map((outcome) => (outcome.status === 'rejected' ? outcome.reason.code : 'ok'))).toEqual([
    'ok',
    'not_allowed',
    'ok',
    'record_too_long',
    'ok',
  ])
  expect((await drawn()).toSorted()).toEqual(['a', 'c', 'd'])
})

test('nobody waits until hundreds of drawings of somebody else are refused', async () => {
  let refused = 0
  const refuse = async () => {
    throw new CodedError('not_allowed')
  }
  const drawLate = async (_: unknown, place: number) => {
    await expect(draw(`${place}`, undefined, refuse)).rejects.toMatchObject({ code: 'not_allowed' })
    refused++
  }
  // `workFor` hands back the array of promises at once, so all 300 are under way before the next
  // drawing is sent.
  const late = workFor(['school', 'ben'], () => Array.from({ length: 300 }, drawLate))
  await workFor(['school', 'ada'], () => draw('a'))
  expect(refused).toBeLessThan(5)
  await Promise.all(late)
  expect(await drawn()).toEqual(['a'])
})

test('a map is read for nobody who was thrown out while they waited', async () => {
  // Reading this text would fail with another error, so `not_allowed` proves that `admit` is asked
  // before the file is read.
  await writeFile(getPathToMeta(path_to_meta), 'whoever reads it fails\n')
  const admit = async () => {
    throw new CodedError('not_allowed')
  }
  const data = { section_title: 'Mine' }
  const late = [
    draw('a', undefined, admit),
    draw('b', undefined, admit),
    updateFile({ path_to_meta, data, admit }),
  ]
  for (const one of await Promise.allSettled(late))
    expect(one).toMatchObject({ reason: { code: 'not_allowed' } })
})

test('what was drawn on a map that has left is not put on another one at its address', async () => {
  const { promise: over, resolve: goOn } = Promise.withResolvers<void>()
  // Holds the file's turn until `goOn`, so `late` is still waiting while its map is removed and
  // another is made. Calling `goOn` any earlier could let `late` be stored on the first map.
  const turn = inTurnOfFile(path_to_meta, () => over)
  const late = draw('late')
  await removeFolder({ path_to_folder: map })
  await makeMap()
  const next = draw('next')
  goOn()
  await expect(late).rejects.toMatchObject({ code: 'ENOENT' })
  await Promise.all([turn, next])
  expect(await drawn()).toEqual(['next'])
})

test('whoever changes the title of a view doesn’t wait for all who draw on it', async () => {
  // Clears calls counted before, since spying again on the same method gives back the same spy.
  const told = vi.spyOn(notices, 'emit').mockClear()
  const drawAgain = async (id: string) => {
    for (let n = 0; n < 20; n++) await workFor(['school', id], () => draw(`${id}-${n}`))
  }
  const drawing = Promise.all(Array.from({ length: 30 }, (_, place) => drawAgain(`${place}`)))
  // Asks every millisecond, as a longer interval would let more notices pass before the title is
  // sent and spoil the count below.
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
  // `full` holds `,0=` 4990 times and an odd drawing adds one more, so the nine that fit bring it
  // to 4999. The other 21 are rejected, hence `allSettled`, and the plain lines sent between them
  // must still all be stored.
  await Promise.allSettled(ids.flatMap((id) => [odd(`odd-${id}`, ',0='), odd(`line-${id}`, 'LineString')]))
  const stored = await drawn()
  expect(stored.filter((id) => id.startsWith('odd'))).toHaveLength(9)
  expect(stored.filter((id) => id.startsWith('line'))).toHaveLength(30)
})

test('a full view takes drawings again once some are removed', async () => {
  await draw('old')
  await appendFile(getPathToMeta(path_to_meta), `#${' '.repeat(12_000_000)}\n`)
  await expect(draw('a')).rejects.toMatchObject({ code: 'record_too_long' })
  const changes: EntryChange[] = [
    ['a', { id: 'a', type: 'Point' }],
    ['old', null],
  ]
  // `a` was just refused alone, but passes together with a removal, even one listed after it: the
  // changes of one call are judged by their joint result.
  await changeList({ path_to_meta, field, changes, admit: async () => {} })
  await draw('b')
  expect(await drawn()).toEqual(['a', 'b'])
})

test('a view holds all the lines that a class draws by hand in a morning', async () => {
  const coords = Array.from({ length: 200_000 }, (_, place) => [place / 1e6, 45.5])
  await draw('line', { id: 'line', type: 'LineString', coords })
  const [line] = (await readFileMeta(path_to_meta))[field] as { coords: number[][] }[]
  // The count and the last pair, `[0.199999, 45.5]`, would reveal a line cut short without
  // comparing all 200,000.
  expect([line!.coords.length, line!.coords.at(-1)]).toEqual([coords.length, coords.at(-1)])
})

test('nobody waits for ever for a view that is gone, and no other field is taken for a list', async () => {
  await removeFile({ path_to_meta })
  const outcomes = await Promise.allSettled([draw('a'), draw('b')])
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  for (const field of ['$authors', 'modules_list']) {
    // The view is already gone and there is nothing to change, so this code shows that the field
    // is checked before the file is looked for.
    const wrong = changeList({ path_to_meta, field, changes: [], admit: async () => {} })
    await expect(wrong).rejects.toMatchObject({ code: 'field_not_in_schema' })
  }
})
