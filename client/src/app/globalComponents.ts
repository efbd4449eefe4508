import type { App } from 'vue'
import { kitComponents } from '@/kit/global-components.ts'
import { later } from '@/kit/layout/later.ts'
import MakePane from '@/makes/MakePane.vue'
import { mediaComponents } from '@/media/global-components.ts'
import { textComponents } from '@/text/global-components.ts'
import DebugBtn from './DebugBtn.vue'
import NotFound from './pages/NotFound.vue'

/** For the few who administer. */
const AdminSettings: typeof import('@/admin/settings/AdminSettings.vue').default = later(
  () => import('@/admin/settings/AdminSettings.vue'),
)

/** The library comes with it, which few pages need. Its type is named, since templates know it by this very list. */
const PickMediaFromProjects: typeof import('@/projects/library/PickMediaFromProjects.vue').default = later(
  () => import('@/projects/library/PickMediaFromProjects.vue'),
)

const MediaPicker: typeof import('@/publications/modules/MediaPicker.vue').default = later(
  () => import('@/publications/modules/MediaPicker.vue'),
)
/** For the popups of maps. */
const PublicationModule: typeof import('@/publications/modules/PublicationModule.vue').default = later(
  () => import('@/publications/modules/PublicationModule.vue'),
)
/** For the camera, whose room comes before that of maps. */
const PositionPicker: typeof import('@/map/PositionPicker.vue').default = later(
  () => import('@/map/PositionPicker.vue'),
)
const PublicationsList: typeof import('@/publications/list/PublicationsList.vue').default = later(
  () => import('@/publications/list/PublicationsList.vue'),
)
const PublicationPreview: typeof import('@/publications/list/PublicationPreview.vue').default = later(
  () => import('@/publications/list/PublicationPreview.vue'),
)
const PublicationOpen: typeof import('@/publications/open/PublicationOpen.vue').default = later(
  () => import('@/publications/open/PublicationOpen.vue'),
)
/** The camera's room, which most pages never need. */
const CaptureView: typeof import('@/capture/CaptureView.vue').default = later(
  () => import('@/capture/CaptureView.vue'),
)

/** What every template may use without importing it; each room adds its own. */
const globalComponents = {
  ...kitComponents,
  ...mediaComponents,
  ...textComponents,
  AdminSettings,
  CaptureView,
  DebugBtn,
  MakePane,
  MediaPicker,
  NotFound,
  PickMediaFromProjects,
  PositionPicker,
  PublicationModule,
  PublicationOpen,
  PublicationPreview,
  PublicationsList,
}

type Components = typeof globalComponents

declare module 'vue' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- so that templates know their props
  export interface GlobalComponents extends Components {}
}

export function registerGlobalComponents(app: App) {
  for (const [name, component] of Object.entries(globalComponents)) app.component(name, component)
}
