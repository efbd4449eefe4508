import { enableAutoUnmount, mount, RouterLinkStub } from '@vue/test-utils'
import { afterEach } from 'vitest'
import { nextTick, type Component } from 'vue'
import { kitComponents } from './global-components.ts'

/** Components of other rooms, which the kit only places. */
const later = {
  CollaborativeEditor3: true,
  CoverField: true,
  MediaContent: true,
  MediaPicker: true,
  PickMediaFromProjects: true,
  PositionPicker: true,
  RouterLink: RouterLinkStub,
}

enableAutoUnmount(afterEach)

/** Shows a component in a page that has room for its dialogs. For tests. */
export async function show(component: Component, props: Record<string, unknown> = {}) {
  document.body.innerHTML = '<div id="app"></div><div id="destination"></div>'
  const wrapper = mount(component, {
    props,
    attachTo: document.querySelector<HTMLElement>('#app')!,
    global: {
      components: kitComponents,
      stubs: { transition: true, 'transition-group': true, teleport: false, ...later },
    },
  })
  await settle()
  return wrapper
}

/** Waits until everything that follows an act has happened. */
export async function settle() {
  for (let turn = 0; turn < 5; turn++) await nextTick()
  await new Promise((done) => setTimeout(done))
}

/** The button that bears a text or a title, dialogs included; the last one lies on top. */
export function button(name: string) {
  const found = [...document.querySelectorAll('button')].filter(
    (button) => button.textContent.trim() === name || button.title === name,
  )
  return found.at(-1)
}
