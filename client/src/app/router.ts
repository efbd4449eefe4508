import { createRouter, createWebHistory } from 'vue-router'
import NotFound from './pages/NotFound.vue'

declare module 'vue-router' {
  interface RouteMeta {
    /** Shown alone, without the live frame: no login, no connection. */
    static?: boolean
  }
}

export const router = createRouter({
  history: createWebHistory('/'),
  routes: [
    { path: '/_ui', name: 'UI (dev only)', component: () => import('@/kit/samples/UIView.vue') },
    { path: '/:any(.*)*', name: 'NotFound', component: NotFound },
  ],
})
