import type { App } from 'vue'
import { kitComponents } from '@/kit/global-components.ts'
import { mediaComponents } from '@/media/global-components.ts'
import { textComponents } from '@/text/global-components.ts'
import DebugBtn from './DebugBtn.vue'
import NotFound from './pages/NotFound.vue'
import { AdminSettings } from './screens-to-come.ts'
import * as standIns from './stand-ins.ts'

/** What every template may use without importing it; each room adds its own. */
const globalComponents = {
  ...standIns,
  ...kitComponents,
  ...mediaComponents,
  ...textComponents,
  AdminSettings,
  DebugBtn,
  NotFound,
}

type Components = typeof globalComponents

declare module 'vue' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- so that templates know their props
  export interface GlobalComponents extends Components {}
}

export function registerGlobalComponents(app: App) {
  for (const [name, component] of Object.entries(globalComponents)) app.component(name, component)
}
