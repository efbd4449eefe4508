import { sites } from '../../sites.ts'
import { link, shown } from '../link.ts'

export const about = {
  current_lang_name: 'English',
  about_tresk_txt: `tresk is a free and open-source tool for documenting projects. It is made for classrooms, workshops and everyone who likes to keep a trace of what they do.
    <br><br>It is designed and developed by
    ${link(sites.maker, { text: 'Vintral Works', title: 'Vintral Works' })}. Everyone is invited to follow the work or to join it on the forum:
    ${link(sites.forum)}.`,
  about_tresk_links: `Here are some other links:
    <ul>
      <li>The latest version is available on the web site: ${link(sites.product, { title: 'tresk' })}</li>
      <li>The source code lies here: ${link(sites.source, { title: 'tresk' })}</li>
    </ul>`,
  about_tresk_contributors: 'Main contributors: Vintral Works and many other participants.',
  latest_version_available: 'Latest version available',
  latest_version_available_instructions: `Search automatically the latest version available on ${shown(sites.product)}`,
  check_out_deveruz: `The latest version could not be retrieved. Please go to ${link(sites.product)}.`,
  update_available_go_to_deveruz: `An update is available (version {version}). Go to ${link(sites.product)} to download it.`,
  up_to_date: 'tresk is up to date',
  running_newer_version: 'You are running a newer version than the latest version available ({version}).',
} as const
