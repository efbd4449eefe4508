/*
 * Words the tools for translating the program on one's own device and passing the result on
 * through the forum.
 */
import { ifKnown, ownLink } from '../own-sites.ts'

/**
 * The link stands in ifKnown together with its colon, so the request to copy the block remains a
 * whole sentence where no forum is known.
 */
export const languages = {
  lang_updated: 'The lang has been changed',
  translate: 'Translate',
  edit_translation: 'Edit the translation',
  show_missing_translations: 'Show missing translations',
  already_translated_locally: 'Already translated (only on this device)',
  hide_already_translated: 'Hide texts already translated',
  to_translate: 'To translate',
  publish_on_forum_to_add_to_contribute_to_code: `Copy and paste the content of the block above into a new topic on the forum, so that it is added to the source code${ifKnown('forum', `: ${ownLink('The maker’s forum')}`)}.`,
  erase_translations: 'Erase my translations',
} as const
