/*
 * Checks which paths become media addresses, and how the open panes and the address's query follow
 * each other. The second test is one story on a router with its history in memory: panes are read
 * from the query, changed, written back and undone with Back. Each step starts from the state the
 * last one left, so their order matters.
 */
import { mount } from '@vue/test-utils'
import { nextTick, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { expect, it } from 'vitest'
import { ownMediaAddress } from './own-media-address.ts'
import { useProjectPanes } from './useProjectPanes.ts'

it.each([
  ['/spaces/s/Plan n° 3 #1.pdf', '/spaces/s/Plan%20n%C2%B0%203%20%231.pdf'],
  ['//example.org/a.pdf', undefined],
  ['/\\example.org/a.pdf', undefined],
  ['@example.org/a.pdf', undefined],
  ['https://example.org/a.pdf', undefined],
  [undefined, undefined],
])('shows the media %s only from our own server', (path, address) => {
  expect(ownMediaAddress(path)).toBe(address && location.origin + address)
})

it('keeps the open panes of a project in its address', async () => {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any*', component: {} }] })
  const capture = { type: 'capture', size: 50 }
  // Comes before mounting, since the panes are first read from the query during setup.
  await router.push({ path: '/p', query: { projectpanes: JSON.stringify([capture]), other: '1' } })
  const display_as_public = ref(false)
  let panes!: ReturnType<typeof useProjectPanes>['projectpanes']
  const setup = () => void ({ projectpanes: panes } = useProjectPanes({ display_as_public }))
  mount({ setup, render: () => null }, { global: { plugins: [router] } })
  // Panes are written after rendering and navigation is asynchronous, so a single tick would be
  // too early to look.
  const settled = () => new Promise((resolve) => setTimeout(resolve, 10))
  expect(panes.value).toEqual([capture])

  // Nobody has pressed anything yet, so this change replaces the first address.
  panes.value[0]!.mode = 'photo'
  await settled()
  // Marks the next change as a person's, which gives size 70 an address of its own for Back to
  // leave.
  window.dispatchEvent(new Event('pointerdown'))
  panes.value[0]!.size = 70
  await settled()
  // `other` is gone, because a written address holds the panes alone.
  expect(router.currentRoute.value.query).toEqual({
    projectpanes: '[{"type":"capture","size":70,"mode":"photo"}]',
  })
  router.back()
  await settled()
  // What the camera chose by itself is no step of its own.
  expect(panes.value).toEqual([{ ...capture, mode: 'photo' }])
  await router.push({ path: '/p', query: { projectpanes: 'no JSON' } })
  expect(panes.value).toEqual([{ ...capture, mode: 'photo' }])
  // A missing query counts as `[]`, unlike the unreadable one above, which leaves the panes alone.
  await router.push('/p')
  expect(panes.value).toEqual([])

  display_as_public.value = true
  await nextTick()
  expect(panes.value).toEqual([{ type: 'publish', size: 100 }])
})
