import type { AppInfos } from '#common/app_infos.ts'

/** For pages that carry no globals, such as the tests'. */
const blank: AppInfos = {
  schema: {},
  version: '',
  debug_mode: false,
  is_desktop: false,
  page_is_standalone_html: false,
  stadia_maps_api_key: '',
  instance_meta: {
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
    enable_events: false,
    enable_chats: false,
    $admins: [],
    $contributors: [],
    topbar_thumb: '',
    hero_thumb: '',
  },
  custom_fonts: [],
}

/** What the page was served with. */
export const app_infos: AppInfos = window.app_infos ?? blank
