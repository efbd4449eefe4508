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
  ffmpeg_options: { priority: number; timeout: number }
  mediaThumbQuality: number
  stadia_maps_api_key: string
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
  default_admin_password?: string
}

export interface AppInfosOfProcess {
  name: string
  productName: string
  version: string
  port: number
  homeURL: string
}

/** The values of this process, set by the start sequence and read at the moment of use. */
export const runtime = {
  appRoot: '',
  appInfos: { name: '', productName: '', version: '', port: 0, homeURL: '' } as AppInfosOfProcess,
  settings: {} as Settings,
  is_desktop: false,
  pathToUserContent: '',
  pathToCache: '',
  can_send_email: false,
}
