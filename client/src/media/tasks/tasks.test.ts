/*
 * Checks two parts of the task display: a counter that animates towards its value, driven frame by
 * frame by hand, and the tracker, driven by events on the hub as if the server had sent them.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { mount } from '@vue/test-utils'
import { nextTick } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { kitComponents } from '@/kit/global-components.ts'
import AnimatedCounter from './AnimatedCounter.vue'
import TaskTracker from './TaskTracker.vue'

/**
 * vi.mock is moved above the imports, so the spy its factory uses has to be hoisted with it.
 */
const push = vi.hoisted(() => vi.fn())
vi.mock('vue-router', () => ({ useRouter: () => ({ push }) }))
afterEach(() => vi.restoreAllMocks())

// A lower value after a higher one leaves the higher standing, and NaN counts as 0.
test.each([
  [[40], 40],
  [[60, 20], 60],
  [[Number('soon')], 0],
])('a counter given %j one after another shows %d', async (values, shown) => {
  // Holds the latest callback asked for, so that the loop below plays the frames without waiting
  // for real time.
  let frame = () => {}
  vi.stubGlobal('requestAnimationFrame', (next: () => void) => (frame = next))
  const counter = mount(AnimatedCounter, { props: { value: 0 }, global: { components: kitComponents } })
  for (const value of values) {
    await counter.setProps({ value })
    for (let step = 0; step < 70; step++) frame()
  }
  await nextTick()
  expect(counter.text()).toMatch(new RegExp(`^${shown}\\s%$`))
  vi.unstubAllGlobals()
})

test('the newest task is followed to what it made', async () => {
  const join = vi.spyOn(api, 'join')
  const leave = vi.spyOn(api, 'leave')
  const tracker = mount(TaskTracker, { global: { components: kitComponents } })
  hub.emit('task.started', { task_id: 'old', instructions: { recipe: 'png' } })
  hub.emit('task.started', { task_id: 'new', instructions: { recipe: 'pdf' } })
  hub.emit('task.ended', { task_id: 'old', event: 'failed', message: { info: '' } })
  await nextTick()
  expect(tracker.findAll('._task')).toHaveLength(1)

  const file = { $path: 'spaces/a/projects/b/story.pdf.meta.txt' } as FileRecord
  hub.emit('task.ended', { task_id: 'new', event: 'completed', message: { file } })
  await nextTick()
  await tracker.findAll('button')[0]!.trigger('click')
  // The pane's focus is the last part of the file's $path, and the route is built from the space
  // and project in it.
  const projectpanes = '[{"type":"collect","size":100,"focus":"story.pdf.meta.txt"}]'
  expect(push).toHaveBeenCalledWith({ path: '/+a/b', query: { projectpanes } })
  expect(join.mock.calls.length - leave.mock.calls.length).toBe(0)
})
