import { computed, reactive } from 'vue'
import type { MediaType } from '#common/records.ts'
import { app_infos } from './page/app-infos.ts'
import { hub } from './hub.ts'
import { changeLocale, findMissingTranslations } from './i18n/index.ts'

interface Dropzone {
  id: string
  /** Absent when every type is welcome. */
  allowed_types?: MediaType[]
}

/** What every screen may need to know about the page. */
export const root = reactive({
  app_infos,
  debug_mode: app_infos.debug_mode,
  is_loading: true,
  /** Where the client's own static files are. */
  publicPath: app_infos.page_is_standalone_html ? './_client/' : '/_client/',

  window: { innerWidth: window.innerWidth, innerHeight: window.innerHeight },
  mobile_breakpoint: NaN,
  is_mobile_view: computed((): boolean => root.window.innerWidth <= root.mobile_breakpoint),
  /** Milliseconds, renewed every second. */
  current_time: Date.now(),

  opened_modals: 0,
  modal_is_opened: computed((): boolean => root.opened_modals > 0),
  show_chats_list: false,
  has_file_dragover_on_window: false,
  dropzones: [] as Dropzone[],

  /** How a project's media joins a publication: by reference or as a copy. */
  publication_include_mode: 'link' as 'link' | 'copy',
  /** Pixels per millimetre of printed pages; the server captures them with the same factor. */
  page_magnification: 3.7952,

  changeLocale,
  findMissingTranslations,

  registerDropzone({ id, allowed_types }: Dropzone) {
    root.dropzones.push({ id, allowed_types })
  },
  unregisterDropzone({ id }: { id: string }) {
    root.dropzones = root.dropzones.filter((zone) => zone.id !== id)
  },
  /** Whether a drop zone of the page would take a media of this type now. */
  fileCanBeDragged({ type }: { type?: MediaType }): boolean {
    const welcome = ({ allowed_types }: Dropzone) => !allowed_types || allowed_types.includes(type!)
    return !root.modal_is_opened && root.dropzones.some(welcome)
  },
})

/** Starts what keeps `root` current for the whole visit. */
export function startRoot() {
  root.mobile_breakpoint = parseInt(getComputedStyle(document.body).getPropertyValue('--mobile-breakpoint'))
  window.addEventListener('resize', () => {
    root.window = { innerWidth: window.innerWidth, innerHeight: window.innerHeight }
  })
  setInterval(() => (root.current_time = Date.now()), 1000)
  countModals()
  followDraggedFiles()
}

/** The page behind a dialog doesn't scroll. */
function countModals() {
  hub.on('modal.is_opened', () => {
    root.opened_modals++
    document.body.style.overflow = 'hidden'
  })
  hub.on('modal.is_closed', () => {
    root.opened_modals--
    if (!root.modal_is_opened) document.body.style.overflow = ''
  })
}

function followDraggedFiles() {
  let reset: ReturnType<typeof setTimeout>
  window.addEventListener('dragover', (event) => {
    if (!event.dataTransfer?.types.includes('Files')) return
    root.has_file_dragover_on_window = true
    clearTimeout(reset)
    reset = setTimeout(() => (root.has_file_dragover_on_window = false), 200)
  })
  // A file dropped beside a drop zone would otherwise replace the page.
  for (const name of ['dragover', 'drop'] as const)
    document.addEventListener(name, (event) => event.preventDefault())
}
