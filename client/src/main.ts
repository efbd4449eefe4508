import { createApp } from 'vue'
import App from './app/App.vue'
import { registerGlobalComponents } from './app/globalComponents.ts'
import { openLinksInBrowser } from './app/desktop-links.ts'
import { stopStrayClicks } from './app/double-clicks.ts'
import { router } from './app/router.ts'
import './app/styles/index.css'
import { http } from './core/api.ts'
import { hub } from './core/hub.ts'
import { i18n } from './core/i18n/index.ts'
import { root, startRoot } from './core/root.ts'
import { wait } from './core/values/wait.ts'
import { loadOtherIcons } from './kit/icons/drawings.ts'
import { usePublicationFonts } from './core/page/publication-fonts.ts'
import { init_title_popper } from './core/page/tooltips.ts'

const TIME_FOR_VIEW = 300

i18n()
startRoot()
init_title_popper()
stopStrayClicks()
if (root.app_infos.is_desktop) openLinksInBrowser()
if (root.debug_mode)
  import('./core/page/request-log.ts').then(({ setupRequestDebugLogger }) => setupRequestDebugLogger(http))

const app = createApp(App).use(router)
registerGlobalComponents(app)

// What is here in a moment needs no empty page before it.
const view = router.isReady()
const mount = () => app.mount('#app')
Promise.race([view, wait(TIME_FOR_VIEW)])
  .then(mount, mount)
  .then(() => view.catch(() => hub.emit('part.missing')))

// By then the first screen stands. Asked for later, they might be missed: the server may be away, or newer.
setTimeout(() => {
  loadOtherIcons()
  usePublicationFonts()
}, 5000)
