import type { Sites } from '#common/app_infos.ts'
import type { SchemaItem } from '#common/schema.ts'

export interface Settings {
  protocol: string
  host: string
  desired_port: number
  redirect_port: number | ''
  cache_content: unknown
  bonjour_domain: unknown
  versioning: unknown
  tokenIsValidForXDays?: number
  contentPath: string
  privateKeyPath: string
  certificatePath: string
  passphrase: string
  lruCacheMax: number
  lruCacheMaxSize: number
  deletedFolderName: string
  ffmpeg_options: { priority?: number; timeout?: number }
  mediaThumbQuality: number
  stadia_maps_api_key: string
  sites: Partial<Sites>
  /** Another instance, whose free medias people may take. */
  resources_base_url: string
  mailer: {
    host?: string
    port?: number | ''
    secure?: boolean
    auth?: { user: string; pass: string }
    from?: string
  }
  schema: SchemaItem
  /** The public address of the instance, as people reach it. */
  url?: string
  /** How many API requests a minute each address may send before they are slowed down. */
  slow_down_after?: number
  default_admin_password?: string | number
}

export interface AppInfosOfProcess {
  name: string
  productName: string
  version: string
  port: number
  homeURL: string
}

/** What the desktop program, when the server runs inside it, does for the server. */
export interface DesktopShell {
  /** Where it keeps what is its own. */
  folder: string
  /** Shows the main window and applies the content folder that the user chose to the settings. */
  init(): Promise<{ loadURL(address: string): Promise<unknown> }>
  /** Shows a message in the window and answers whether somebody confirmed it, rather than close the window. */
  showBox(message: { title: string; text: string; button: string }): Promise<boolean>
  saveNewPathToUserContent(choice: { path: string }): Promise<void>
}

export interface PageCapture {
  url: string
  /** The absolute path of the picture; its ending is the format. */
  full_path_to_thumb: string
  /** The page may lie in the school's own network. */
  for_network?: boolean
}

interface PageSize {
  width: number
  height: number
}

export interface PagePrinting {
  url: string
  recipe: 'pdf' | 'png'
  /** Pixels. */
  bw_pagesize: PageSize
  /** Millimetres. */
  printToPDF_pagesize: PageSize
  /** Such as `1-3` or `2-6,9-9`; all when it is absent. */
  pages?: string
  reportProgress: (percent: number) => void
}

/** The account with which a new installation begins. */
export const first_account = 'authors/admin'

/** The values of this process, set by the start sequence and read at the moment of use. */
export const runtime = {
  appRoot: '',
  appInfos: { name: '', productName: '', version: '', port: 0, homeURL: '' } as AppInfosOfProcess,
  settings: {} as Settings,
  /** The absolute path of the file with this installation's own settings; it need not exist. */
  settings_file: '',
  is_desktop: false,
  shell: undefined as DesktopShell | undefined,
  pathToUserContent: '',
  /** This start has made the place: there was nothing before. */
  content_is_new: false,
  pathToCache: '',
  can_send_email: false,
  /** The key and the certificate of this server; absent without HTTPS. */
  tls: undefined as { key: Buffer; cert: Buffer; passphrase: string } | undefined,
}
