import { reactive } from 'vue'
import { empty_instance, no_sites, type AppInfos } from '#common/app_infos.ts'

/** For pages that carry no globals, such as the tests'. */
const blank: AppInfos = {
  schema: {},
  version: '',
  debug_mode: false,
  is_desktop: false,
  page_is_standalone_html: false,
  stadia_maps_api_key: '',
  resources_base_url: '',
  instance_meta: { ...empty_instance },
  custom_fonts: [],
  sites: no_sites,
}

/** What the page was served with. */
export const app_infos: AppInfos = window.app_infos ?? blank
// An instance gets its password while people are there.
app_infos.instance_meta = reactive(app_infos.instance_meta)
