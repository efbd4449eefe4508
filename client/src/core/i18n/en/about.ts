/*
 * Gives the English wording for what the program says about itself and about its search for newer
 * versions. Parts that name a site go through the helpers of own-sites.ts, which run once as the
 * module loads, so the table holds finished strings. loadTexts then hands texts that contain the
 * mark ⟦ to withSites before a caller gets the catalogue. {version} stays open until compose is
 * called with a value for it.
 */
import { address, ifKnown, linkedTo, ownLink } from '../own-sites.ts'

/**
 * Punctuation belongs to the optional part: the colon before the forum link stands inside ifKnown
 * and the full stop outside, so the sentence closes properly with or without the link. {version}
 * has no dollar sign, so the template literal leaves it alone for compose to fill.
 */
export const about = {
  current_lang_name: 'English',
  about_tresk_txt: `tresk is a free and open-source tool for documenting projects. It is made for classrooms, workshops and everyone who likes to keep a trace of what they do.
    <br><br>It is designed and developed by
    ${linkedTo('maker', 'Vintral Works', 'Vintral Works')}. Everyone is invited to follow the work or to join it on the forum${ifKnown('forum', `: ${ownLink()}`)}.`,
  about_tresk_links: `${ifKnown('program', 'Here are some other links:', 'Good to know:')}
    <ul>
      <li>The latest version is available on the web site${ifKnown('program', `: ${ownLink('tresk')}`)}</li>
      <li>The source code lies ${ifKnown('source', `here: ${ownLink('tresk')}`, 'in the folder of the program')}</li>
    </ul>`,
  about_tresk_contributors: 'Main contributors: Vintral Works and many other participants.',
  latest_version_available: 'Latest version available',
  latest_version_available_instructions: `Search automatically the latest version available${ifKnown('program', ` on ${address}`)}`,
  check_out_deveruz: `The latest version could not be retrieved.${ifKnown('program', ` Please go to ${ownLink()}.`)}`,
  update_available_go_to_deveruz: `An update is available (version {version}).${ifKnown('program', ` Go to ${ownLink()} to download it.`)}`,
  no_address_for_versions: 'No address is set for looking up new versions (“sites” in settings.json).',
  up_to_date: 'tresk is up to date',
  running_newer_version: 'You are running a newer version than the latest version available ({version}).',
} as const
