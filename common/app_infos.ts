import type { ContentPath, FolderRecord, People } from './records.ts'
import type { SchemaItem } from './schema.ts'

export interface InstanceMeta {
  name: string
  presentation: string
  contactmail: string
  hero_background_color: string
  text_background_color: string
  text_image_layout: string
  has_general_password: boolean
  has_signup_password: boolean
  can_send_email: boolean
  require_signup_to_contribute: boolean
  require_mail_to_signup: boolean
  users_must_accept_terms_to_signup: boolean
  terms_in_footer: boolean
  confidentiality_in_footer: boolean
  remove_permanently: boolean
  enable_events: boolean
  enable_chats: boolean
  $admins: People
  $contributors: People
  topbar_thumb: string
  hero_thumb: string
}

export const empty_instance: InstanceMeta = {
  name: '',
  presentation: '',
  contactmail: '',
  hero_background_color: '',
  text_background_color: '',
  text_image_layout: '',
  has_general_password: false,
  has_signup_password: false,
  can_send_email: false,
  require_signup_to_contribute: false,
  require_mail_to_signup: false,
  users_must_accept_terms_to_signup: false,
  terms_in_footer: false,
  confidentiality_in_footer: false,
  remove_permanently: false,
  enable_events: false,
  enable_chats: false,
  $admins: [],
  $contributors: [],
  topbar_thumb: '',
  hero_thumb: '',
}

export interface CustomFont {
  title: string
  path: string
  /** The file of each variant: `regular-normal`, `regular-italic`, `bold-normal`, `bold-italic`. */
  font_files: Record<string, string>
}

/** What every page knows before its first request. */
export interface AppInfos {
  schema: SchemaItem
  version: string
  debug_mode: boolean
  is_desktop: boolean
  page_is_standalone_html: boolean
  stadia_maps_api_key: string
  /** Where others reach the instance, as its server knows it. */
  public_address?: string
  /** The address of an instance that offers free medias. */
  resources_base_url: string
  instance_meta: InstanceMeta
  custom_fonts: CustomFont[]
  sites: Sites
}

/** Where the program itself is at home. An empty address leads nowhere. */
export interface Sites {
  program: string
  maker: string
  forum: string
  source: string
  /** Answers with the latest version of the program. */
  versions: string
}

export const no_sites: Sites = { program: '', maker: '', forum: '', source: '', versions: '' }

export interface PageGlobals {
  app_infos: AppInfos
  /** The publication that an exported page shows; an empty list in every other page. */
  folder_data: FolderRecord | []
  /** What the page shows first, by its path below the API; nothing where the server refused it. */
  first_answers?: Record<ContentPath, Promise<FirstAnswer | undefined>>
}

export interface FirstAnswer {
  data: unknown
  headers: Partial<Record<string, string>>
}

/** The desktop program's windows carry this mark in their user agent. */
export const desktop_mark = 'tresk-desktop'
