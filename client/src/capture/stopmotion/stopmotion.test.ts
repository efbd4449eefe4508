/*
 * Exercises the parts of stop motion without a server: reading lists, sending pictures, beginning
 * an animation, time-lapse, playback and selection. Calls to the api are replaced by spies, some
 * of which keep a small list in place of the stored one, so that the order of arrival can be
 * checked. Events on the hub play the part of a returning connection or a moved folder. Time is
 * faked, and tests move it on themselves. Composables run inside an effect scope, since there is
 * no component to own their effects.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { toast } from '@/core/telling/toasts.ts'
import { readList } from './images-list.ts'
import { beginAnimation, queueOf } from './picture-queue.ts'
import type { Picture } from './useAnimation.ts'
import { usePlayback } from './usePlayback.ts'
import { useSelection } from './useSelection.ts'
import { useStopmotion } from './useStopmotion.ts'
import { useTimelapse } from './useTimelapse.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const picture = (m: string, d = 1): Picture => ({ m, d, file: { $path: m } })

test('reads lists of every age', () => {
  // The second b replaces the first one's duration but keeps its place, as a Map does with a key
  // it already has. A bare name and a missing duration both give 1.
  const images_list = ['a', { m: 'b', d: 3 }, { m: 'c' }, { m: 'b', d: 2 }]
  expect(readList({ images_list })).toEqual([
    { m: 'a', d: 1 },
    { m: 'b', d: 2 },
    { m: 'c', d: 1 },
  ])
  expect(readList({})).toEqual([])
})

test('pictures are listed in the order in which they were taken, also when one has to be sent again', async () => {
  // An entry that the queue didn't make. It has to survive, as updateMeta below overwrites the
  // whole list.
  let stored: { m: string }[] = [{ m: 'of another tablet' }]
  vi.spyOn(api, 'getFolder').mockImplementation(async ({ path }) => ({ $path: path, images_list: stored }))
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ new_meta }) => {
    stored = new_meta.images_list as typeof stored
    return {} as never
  })
  const sent: string[] = []
  const uploadFile = vi.spyOn(api, 'uploadFile').mockImplementation(async ({ path, file }) => {
    // The text is both name and delay: '1' takes 1000 ms and '2' 500 ms. Sent side by side, '2'
    // would arrive first.
    const name = await file!.text()
    // The first ones take longest.
    await new Promise((resolve) => setTimeout(resolve, 1000 / Number(name)))
    sent.push(name)
    return { uploaded_meta: { $path: `${path}/${name}` }, meta_filename: name }
  })
  const queue = queueOf('garden/stopmotions/dance')
  const names = () => stored.map(({ m }) => m)
  for (const name of ['1', '2']) queue.add(new Blob([name]))
  await vi.advanceTimersByTimeAsync(5000)
  expect(names()).toEqual(['of another tablet', '1', '2'])

  // A failure that may pass: '3' stays at the head and '4' isn't tried, or it would overtake.
  // Nothing is running then, so settled answers false at once.
  uploadFile.mockRejectedValueOnce({ code: 'failed_to_save_file' })
  for (const name of ['3', '4']) queue.add(new Blob([name]))
  await vi.advanceTimersByTimeAsync(5000)
  expect([queue.is_stuck, queue.waiting.length, await queue.settled()]).toEqual([true, 2, false])
  queue.run()
  // Not awaited yet: the uploads need faked time, which moves only in the next line.
  const settled = queue.settled()
  await vi.advanceTimersByTimeAsync(5000)
  expect([await settled, names()]).toEqual([true, ['of another tablet', '1', '2', '3', '4']])

  // whoever is asked for the new password of the place hears of nothing else
  const tell = vi.spyOn(toast, 'error')
  uploadFile.mockRejectedValueOnce({ code: 'no_general_password_submitted' })
  queue.add(new Blob(['5']))
  await vi.advanceTimersByTimeAsync(5000)
  // The picture waits as after other failures, but without a toast.
  expect([queue.waiting.length, tell.mock.calls]).toEqual([1, []])
  // A new connection sets the queue going again, with no call of run.
  hub.emit('socketio.connect', {})
  await vi.advanceTimersByTimeAsync(5000)
  expect(names().at(-1)).toBe('5')
})

test('the first pictures begin one animation, also when the folder is there before the picture', async () => {
  const createFolder = vi.spyOn(api, 'createFolder').mockResolvedValue('dance')
  // Never settles, so the pictures stay in the queue and can be counted.
  vi.spyOn(api, 'uploadFile').mockReturnValue(new Promise(() => {}))
  const openStopmotion = vi.fn()
  const { add } = effectScope().run(() =>
    useStopmotion({
      path: () => 'garden',
      // Stays undefined throughout, as if the view hadn't yet followed to the new animation. Later
      // pictures must find it all the same.
      stopmotion_slug: () => undefined,
      openStopmotion,
      insertMedia: () => {},
    }),
  )!
  // A picture that is still being made: add gets the promise, 500 ms before the blob is there.
  const taken = () => new Promise<Blob>((resolve) => setTimeout(() => resolve(new Blob(['x'])), 500))
  add(taken())
  await vi.advanceTimersByTimeAsync(300)
  // Comes at 300 ms, before the first picture is ready at 500 ms, and must not begin a second
  // animation.
  add(taken())
  await vi.advanceTimersByTimeAsync(1000)
  expect(createFolder).toHaveBeenCalledTimes(1)
  expect(openStopmotion.mock.calls).toEqual([['dance']])
  expect(queueOf('garden/stopmotions/dance').waiting).toHaveLength(2)
  // the view is still at the old place
  hub.emit('folder.removed', { path: 'garden', moved_to: 'park' })
  add(taken())
  await vi.advanceTimersByTimeAsync(1000)
  // Three, because the two from before moved along with the folder, and the new one found the same
  // queue although path still says garden.
  expect(queueOf('park/stopmotions/dance').waiting).toHaveLength(3)
  // Hub and queues belong to their modules and outlast this test, and a later one uses garden
  // again.
  hub.emit('folder.removed', { path: 'park', moved_to: 'garden' })
})

test('a time-lapse goes by the clock, whatever becomes of its timer', async () => {
  const taken: number[] = []
  const began = performance.now()
  const { timelapse, until_next_picture, start, stop } = effectScope().run(() =>
    useTimelapse(() => taken.push(Math.round(performance.now() - began) / 1000)),
  )!
  timelapse.seconds = 10
  start()
  await vi.advanceTimersByTimeAsync(6000)
  expect([taken, until_next_picture.value]).toEqual([[], 4])
  // Six seconds have gone by, so with 3 a picture is overdue. One is taken at 6.25 s, not two for
  // the missed times, and the next at 9 s rather than 9.25 s: lateness isn't carried on.
  timelapse.seconds = 3
  await vi.advanceTimersByTimeAsync(3500)
  expect(taken).toEqual([6.25, 9])
  stop()
  await vi.advanceTimersByTimeAsync(9000)
  expect([taken.length, until_next_picture.value]).toEqual([2, undefined])
})

test('each picture is shown for its time, and the last one stays', async () => {
  const began = performance.now()
  const shown: [place: number, at: number][] = []
  const { is_playing, play } = effectScope().run(() =>
    usePlayback({
      pictures: () => [picture('a'), picture('b', 3), picture('c')],
      // A frame lasts 250 ms, so b with its 3 frames stays for 750 ms: the pictures appear at 0,
      // 250 and 1000 ms, and playing ends at 1250 ms, between the two checks.
      frame_rate: () => 4,
      show: async (place) => void shown.push([place, Math.round(performance.now() - began)]),
    }),
  )!
  play()
  await vi.advanceTimersByTimeAsync(1100)
  expect(is_playing.value).toBe(true)
  await vi.advanceTimersByTimeAsync(200)
  expect([shown, is_playing.value]).toEqual([
    [
      [0, 0],
      [1, 250],
      [2, 1000],
    ],
    false,
  ])
})

test('the chosen picture stays chosen while others change the list, and its neighbour follows it', async () => {
  const pictures = ref(['a', 'b', 'c', 'd'].map((m) => picture(m)))
  const is_live = ref<boolean | undefined>(true)
  const { selected, previous, next } = effectScope().run(() => useSelection(pictures, is_live))!
  const act = async (change: () => void) => {
    change()
    // Moves no time, but lets waiting watchers run before the result is read.
    await vi.advanceTimersByTimeAsync(0)
    return is_live.value ? 'live' : selected.value?.m
  }
  const without = (m: string) => () => (pictures.value = pictures.value.filter((one) => one.m !== m))
  // From the live picture, the first step back leads to the end of the list.
  expect([await act(previous), await act(previous), await act(previous)]).toEqual(['d', 'c', 'b'])
  // The list gets shorter in front of b, so a remembered position would now point to c.
  expect(await act(without('a'))).toBe('b')
  // When the chosen picture itself goes, the one that followed it is chosen.
  expect(await act(without('b'))).toBe('c')
  // After the last picture comes the live one, and a further step stays there.
  expect([await act(next), await act(next), await act(next)]).toEqual(['d', 'live', 'live'])
})

test('an animation that begins without a line takes every picture, and its folder comes first', async () => {
  let stored: { m: string }[] = []
  vi.spyOn(api, 'getFolder').mockImplementation(async ({ path }) => ({ $path: path, images_list: stored }))
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ new_meta }) => {
    stored = new_meta.images_list as typeof stored
    return {} as never
  })
  const sent: string[] = []
  vi.spyOn(api, 'createFolder').mockImplementation(async ({ additional_meta, patience }) => {
    // The first try by beginAnimation passes null and fails at once, which makes it invent a name.
    // The queue's own call brings patience and waits below for the connection.
    if (!patience) throw { code: 'ERR_NETWORK' }
    await new Promise((resolve) => hub.on('socketio.connect', resolve))
    sent.push('folder')
    return additional_meta!.requested_slug as string
  })
  vi.spyOn(api, 'uploadFile').mockImplementation(async ({ path, file }) => {
    const meta_filename = await file!.text()
    sent.push(meta_filename)
    return { uploaded_meta: { $path: `${path}/${meta_filename}` }, meta_filename }
  })
  // Resolves although no folder could be made: the name is made up on the device, and the queue is
  // marked as new.
  const queue = queueOf(`garden/stopmotions/${await beginAnimation('garden')}`)
  for (const name of ['1', '2']) queue.add(new Blob([name]))
  await vi.advanceTimersByTimeAsync(1000)
  // Waiting for the folder isn't being stuck: no upload has started, and none may before the
  // folder is there.
  expect([queue.waiting.length, queue.is_stuck, sent]).toEqual([2, false, []])
  hub.emit('socketio.connect', {})
  await vi.advanceTimersByTimeAsync(1000)
  expect([stored.map(({ m }) => m), sent]).toEqual([
    ['1', '2'],
    ['folder', '1', '2'],
  ])
})
