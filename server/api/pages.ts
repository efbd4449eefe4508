import type { Request, Response } from 'express'
import type { InstanceMeta } from '#common/app_infos.ts'
import { ROOT } from '#common/paths.ts'
import type { Fields } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { renderLoadTest, renderPage } from '../page.ts'
import { runtime } from '../runtime.ts'
import { FOLDER_META, readMetaFile } from '../store/meta-file.ts'

/** Every address that nothing else answers shows the client, which reads the rest of the address itself. */
export async function loadIndex(request: Request, response: Response) {
  dev.logapi(request.path)
  const settings = await readInstance()
  const page = await renderPage({
    schema: runtime.settings.schema,
    debug_mode: dev.isDebug(),
    is_livereload: dev.isLivereload(),
    instance_meta: instanceMeta(settings),
    enable_indexing: settings.enable_indexing === true,
    stadia_maps_api_key: runtime.settings.stadia_maps_api_key,
  })
  response.send(page)
}

export function loadPerf(_request: Request, response: Response) {
  response.send(renderLoadTest())
}

export async function loadManifest(_request: Request, response: Response) {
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
  response.type('text/plain').send(`User-agent: *\nDisallow: ${enable_indexing === true ? '' : '/'}`)
}

async function readInstance(): Promise<Fields> {
  try {
    return await readMetaFile(ROOT, FOLDER_META)
  } catch (error) {
    dev.error('Error while getting settings', error)
    throw error
  }
}

/** What pages may know of the instance: of its passwords, only that they exist. */
function instanceMeta(settings: Fields): Partial<InstanceMeta> {
  const { $admins, $contributors } = settings as Pick<InstanceMeta, '$admins' | '$contributors'>
  return {
    name: textOf(settings.name_of_instance),
    presentation: textOf(settings.presentation_of_instance),
    contactmail: textOf(settings.contactmail_of_instance),
    hero_background_color: textOf(settings.hero_background_color),
    text_background_color: textOf(settings.text_background_color),
    text_image_layout: textOf(settings.text_image_layout),
    has_general_password: textOf(settings.general_password) !== '',
    has_signup_password: textOf(settings.signup_password) !== '',
    can_send_email: runtime.can_send_email,
    require_signup_to_contribute: settings.require_signup_to_contribute === true,
    require_mail_to_signup: settings.require_mail_to_signup === true,
    users_must_accept_terms_to_signup: settings.users_must_accept_terms_to_signup === true,
    terms_in_footer: settings.terms_in_footer === true,
    confidentiality_in_footer: settings.confidentiality_in_footer === true,
    enable_events: settings.enable_events === true,
    enable_chats: settings.enable_chats === true,
    $admins: $admins || [],
    $contributors: $contributors || [],
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
