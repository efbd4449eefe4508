import type { App } from 'vue'
import BIcon from '@/kit/icons/BIcon.vue'
import TreskIcon from '@/kit/icons/TreskIcon.vue'
import DebugBtn from './DebugBtn.vue'

/** What every template may use without importing it; each room adds its own. */
const globalComponents = {
  BIcon,
  TreskIcon,
  DebugBtn,
}

type Components = typeof globalComponents

declare module 'vue' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- so that templates know their props
  export interface GlobalComponents extends Components {}
}

export function registerGlobalComponents(app: App) {
  for (const [name, component] of Object.entries(globalComponents)) app.component(name, component)
}
