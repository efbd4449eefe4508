/*
 * Answers with the client's page for the address asked for, a load test page, a web manifest and a
 * robots.txt. Except for the load test, each handler reads the root folder's meta anew, so a
 * changed setting needs no reset here. Raw fields are narrowed on the way out: texts pass through
 * `textOf`, and switches count only when they are exactly `true`, so a missing or mistyped setting
 * ends as empty or off. Images that cannot be found cost only their address, while settings that
 * cannot be read fail the request.
 */
import type { Request, Response } from 'express'
import type { CustomFont, InstanceMeta } from '#common/app_infos.ts'
import { ROOT } from '#common/paths.ts'
import type { Fields, ThumbsBySize } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { renderLoadTest, renderPage } from '../page.ts'
import { publicAddress } from '../public-address.ts'
import { runtime } from '../runtime.ts'
import { giveWay } from '../store/disk/slices.ts'
import { getRecord } from '../store/files/read.ts'
import { lookAtFolders } from '../store/folder.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { fileOfFolder } from '../store/paths.ts'
import { decoded } from './handling/place.ts'

/** Every address that nothing else answers shows the client, which reads the rest of the address itself. */
export async function loadIndex(request: Request, response: Response) {
  dev.logapi(request.path)
  const settings = await readInstance()
  const custom_fonts = await loadCustomFonts()
  await giveWay()
  // The image lookups are awaited one after another while this object is built, so rendering
  // starts only once the last has ended.
  const page = await renderPage({
    address: decoded(request.path),
    schema: runtime.settings.schema,
    debug_mode: dev.isDebug(),
    is_livereload: dev.isLivereload(),
    instance_meta: {
      ...instanceMeta(settings),
      topbar_thumb: await thumbOf(settings.topbar_image_name, 320),
      hero_thumb: await thumbOf(settings.hero_image_name, 2000),
    },
    favicon_url: await thumbOf(settings.favicon_image_name, 640),
    enable_indexing: settings.enable_indexing === true,
    custom_fonts,
    stadia_maps_api_key: runtime.settings.stadia_maps_api_key,
    resources_base_url: runtime.settings.resources_base_url,
    public_address: publicAddress(`${runtime.settings.protocol}://${request.get('host')}`),
  })
  response.send(page)
}

export function loadPerf(_request: Request, response: Response) {
  response.send(renderLoadTest())
}

export async function loadManifest(_request: Request, response: Response) {
  // `||` and not `??`, since `textOf` gives an empty string for a missing name, and that must fall
  // back too.
  const name = textOf((await readInstance()).name_of_instance) || 'tresk'
  response.json({
    name,
    short_name: name,
    theme_color: '#ffffff',
    background_color: '#ffffff',
    display: 'standalone',
  })
}

export async function loadRobots(_request: Request, response: Response) {
  const { enable_indexing } = await readInstance()
  // With indexing on, nothing follows `Disallow:`, which forbids nothing; otherwise the `/`
  // forbids the whole site. A stored text 'true' still counts as off.
  response.type('text/plain').send(`User-agent: *\nDisallow: ${enable_indexing === true ? '' : '/'}`)
}

async function readInstance(): Promise<Fields> {
  try {
    return await readFolderMeta(ROOT)
  } catch (error) {
    // Thrown again after the log, so that no caller goes on with empty settings: `instanceMeta`
    // would then report that no password is set.
    dev.error('Error while getting settings', error)
    throw error
  }
}

/** The address of one of the instance's own images, which its settings name by their meta files. */
async function thumbOf(meta_filename: unknown, resolution: number): Promise<string> {
  try {
    const { $thumbs } = await getRecord({ path_to_meta: fileOfFolder(ROOT, meta_filename) })
    // A record without thumbs, or without one of this size, ends as an empty address, just like a
    // failed lookup.
    const thumb = ($thumbs as ThumbsBySize | undefined)?.[resolution]
    return thumb ? `./thumbs/${thumb}` : ''
  } catch {
    return '' // none was chosen, or it is gone
  }
}

async function loadCustomFonts(): Promise<CustomFont[]> {
  const fonts = await lookAtFolders('fonts')
  // `flatMap` filters and maps in one go: a font that lacks its title or its files yields an empty
  // list and so vanishes.
  return fonts.flatMap(({ title, $path: path, font_files }) =>
    title && font_files ? { title, path, font_files } : [],
  )
}

/** What pages may know of the instance: of its passwords, only that they exist. */
function instanceMeta(settings: Fields): Partial<InstanceMeta> {
  // The cast checks nothing. `||` below turns null or a missing value into an empty list, while a
  // text such as 'everyone' passes unchanged.
  const { $admins, $contributors } = settings as Pick<InstanceMeta, '$admins' | '$contributors'>
  // Fields are named one by one instead of spreading `settings`, so a new setting reaches pages
  // only when it is added here. `Boolean` turns a password into true and an empty one into false.
  return {
    name: textOf(settings.name_of_instance),
    presentation: textOf(settings.presentation_of_instance),
    contactmail: textOf(settings.contactmail_of_instance),
    hero_background_color: textOf(settings.hero_background_color),
    text_background_color: textOf(settings.text_background_color),
    text_image_layout: textOf(settings.text_image_layout),
    has_general_password: Boolean(settings.general_password),
    has_signup_password: Boolean(settings.signup_password),
    can_send_email: runtime.can_send_email,
    require_signup_to_contribute: settings.require_signup_to_contribute === true,
    require_mail_to_signup: settings.require_mail_to_signup === true,
    users_must_accept_terms_to_signup: settings.users_must_accept_terms_to_signup === true,
    terms_in_footer: settings.terms_in_footer === true,
    confidentiality_in_footer: settings.confidentiality_in_footer === true,
    remove_permanently: settings.remove_permanently === true,
    enable_events: settings.enable_events === true,
    enable_chats: settings.enable_chats === true,
    $admins: $admins || [],
    $contributors: $contributors || [],
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
