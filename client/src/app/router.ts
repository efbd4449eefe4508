import {
  createRouter,
  createWebHashHistory,
  createWebHistory,
  START_LOCATION,
  type RouteLocation,
  type RouteRecordRaw,
} from 'vue-router'
import { screens } from '#common/screens.ts'
import { api } from '@/core/api.ts'
import { t } from '@/core/i18n/index.ts'
import { loadPageAnew } from '@/core/page/late.ts'
import { root } from '@/core/root.ts'
import { toast } from '@/core/telling/toasts.ts'
import { askAboutChanges } from '@/kit/dialogs/open-frames.ts'
import HomeView from './pages/HomeView.vue'

declare module 'vue-router' {
  interface RouteMeta {
    /** Shown alone, without the live frame: no login, no connection. */
    static?: boolean
  }
}

const PublicationView = () => import('./pages/PublicationView.vue')

/** Tried from top to bottom. Screens test these names. */
const routes: RouteRecordRaw[] = [
  { path: screens.HomeView.address, name: 'Accueil', component: HomeView },
  { path: screens.SpaceView.address, name: 'Espace', component: () => import('./pages/SpaceView.vue') },
  { path: screens.ProjectView.address, name: 'Projet', component: () => import('./pages/ProjectView.vue') },
  {
    path: screens.PublicationView.address,
    name: 'Publication',
    component: PublicationView,
    meta: { static: true },
  },
  { path: '/:exported(.*/export\\.html|export\\.html)', component: PublicationView, meta: { static: true } },
  {
    path: screens.AuthorsView.address,
    name: 'Tous les auteurs',
    component: () => import('@/accounts/pages/AuthorsView.vue'),
  },
  {
    path: screens.AuthorView.address,
    name: 'Auteur',
    component: () => import('@/accounts/pages/AuthorView.vue'),
  },
  { path: screens.PageView.address, name: 'Page', component: () => import('./pages/PageView.vue') },
  { path: '/_ui', name: 'UI (dev only)', component: () => import('@/kit/samples/UIView.vue') },
  {
    path: '/_previewmedia',
    name: 'Preview media',
    component: () => import('./pages/PreviewMedia.vue'),
    meta: { static: true },
  },
  {
    path: '/reset-password',
    name: 'Reset Password',
    component: () => import('@/accounts/login/ResetPasswordView.vue'),
  },
  { path: '/:any(.*)*', name: 'NotFound', component: () => import('./pages/NotFoundView.vue') },
]

/**
 * A page opened from a disk keeps its addresses behind a `#`, so that Back leads to what was read before. At first its
 * query may say what to show.
 */
function historyOfFile() {
  // They would lead to its folder. The page's own links are relative all the same.
  document.querySelector('base')?.remove()
  const history = createWebHashHistory()
  if (!location.hash) history.replace(`/${location.search}`)
  return history
}

export const router = createRouter({
  history: root.app_infos.page_is_standalone_html ? historyOfFile() : createWebHistory('/'),
  routes,
  scrollBehavior(to, from, saved) {
    if (to.path === from.path) return false
    if (saved) leadBack(saved.top)
    // A page that has just been loaded is at its top, or already where its address leads.
    return !saved && from !== START_LOCATION && { top: 0, left: 0 }
  },
})

/** A page has its height once its contents have come. Whoever goes on by themselves meanwhile isn't led anywhere. */
function leadBack(top: number) {
  const growth = new ResizeObserver(() => {
    scrollTo({ top, behavior: 'instant' })
    if (scrollY > top - 1) growth.disconnect()
  })
  growth.observe(document.body)
  for (const act of ['pointerdown', 'wheel', 'keydown', 'popstate'])
    addEventListener(act, () => growth.disconnect(), { once: true, capture: true })
}

/** On phones, people press Back to close a dialog or the keyboard: what they typed may not go with the page. */
let goes_back = false
router.options.history.listen(() => {
  goes_back = true
  setTimeout(() => (goes_back = false))
})
router.beforeEach(() => !(goes_back && askAboutChanges()))

/**
 * A page's own files are missed while the server can't be reached, or once it was updated. The browser doesn't ask for
 * them again, so the next page comes with a full load.
 */
let has_missed_files = false
router.onError((_error, to, from) => {
  if (from === START_LOCATION) return
  has_missed_files = true
  loadAnew(to)
})
router.beforeEach((to, from) => {
  if (!has_missed_files || to.path === from.path) return
  loadAnew(to)
  return false
})

async function loadAnew({ fullPath }: RouteLocation) {
  if (await api.isReachable()) loadPageAnew(fullPath)
  else toast.error(t('connection_lost_in'))
}
