/*
 * Gives the component the paths of seven made-up devices and compares the links that it renders.
 */
import { mount } from '@vue/test-utils'
import { createMemoryHistory, createRouter } from 'vue-router'
import { expect, it, vi } from 'vitest'
import { api } from '@/core/api.ts'
import OtherDevices from './OtherDevices.vue'

it('leads to the pages of other devices, and to no other site', () => {
  const pages = [
    '/',
    'authors',
    'spaces/a',
    '404',
    '//example.org/a',
    '/\\example.org/a',
    '/\t/example.org/a',
  ]
  const devices = pages.map((path, id) => ({ id: String(id), meta: { path }, is_self: false }))
  vi.spyOn(api, 'other_devices_connected', 'get').mockReturnValue(devices as never)
  // One route takes any path, so the router resolves each link whatever it looks like.
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:any(.*)*', component: {} }],
  })
  const { element } = mount(OtherDevices, {
    global: { plugins: [router], stubs: { DetailsPane: { template: '<div><slot /></div>' } } },
  })
  const links = [...element.querySelectorAll('a')].map((link) => link.getAttribute('href'))
  // Browsers read a backslash as a slash and drop tabs, so the last three paths would lead to
  // another host if their slashes weren't merged into one.
  expect(links).toEqual(['/', '/@', '/+a', '/404', '/example.org/a', '/example.org/a', '/example.org/a'])
})
