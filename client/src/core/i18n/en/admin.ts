/*
 * Words the settings of an instance in English, from access, storage and typefaces to legal pages,
 * discussions and logs. The table is built once on import, and link makes the address
 * sites.fontTool part of font_instr at that moment, so a later change of that value does not reach
 * the text. The French table takes its type from this one, and Catalogue takes its keys from the
 * English texts, which makes this the place where a setting's text begins. font_file_unreadable is
 * still open after loading: compose has to fill its {name}.
 */
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

/**
 * A key added or renamed here stops the French table from compiling until it follows; a language
 * outside has_all_texts may lack it and shows the English text. Catalogue leads from key straight
 * to string with no group between, so short keys such as end or actions must not mean something
 * else in another group. Some texts state what other code decides, and do not follow when it
 * changes: the default of 10 000 megabytes (divided by 1000, about 10 gigabytes), or the 4 font
 * files (regular and bold, each normal and italic, 2 × 2).
 */
export const admin = {
  suggested_cat_kw: 'Suggested categories and keywords',
  list_of_suggestions: 'List of suggestions',
  create_suggestion_list_for: 'Create a list of suggestions for',
  instance_admins_and_admins: 'Administrators of this instance',
  name_of_instance: 'Name of the instance',
  name_of_instance_instructions: `For example, <b>Documentation of the city fablab</b>, <b>tresk of the third grade</b>, etc.
    Will appear on the home page and in the browser tab.`,
  presentation_of_instance: 'Presentation of the instance',
  presentation_of_instance_instructions: 'Will appear on the home page only.',
  general_password: 'General password',
  general_password_instructions: `Limit access to projects to visitors with this password. The home page will however remain accessible and
    can display a contact email to request access, if necessary. Leave the field empty so that access is open to everyone.`,
  account_group: 'Account group',
  signup_password_instructions:
    'Only people who know this password can create an account. Leave the field empty so that anyone can.',
  restart_to_apply:
    'Close and restart tresk manually or using the button below for the setting to take effect.',
  restart: 'Restart',
  refresh_window_to_see_changes: 'Reload the page to see the changes',
  path_to_content: 'Location of the content folder',
  path_to_content_instructions: `Attention, advanced functionality!
    The path below indicates the location of the folder that contains the contents of tresk. If you change this path, it is strongly recommended to use either an empty folder or a folder that only contains content created by tresk 10. Restart tresk for this setting to take effect.`,
  administration_and_access_control: 'Administration and access',
  logo_and_images: 'Logo and images',
  fonts: 'Typefaces',
  add_font: 'Add a typeface',
  font_instr: `First import the 4 files in woff2 format that a new typeface needs. Then choose the matching file for each variant. To download font families, you can use ${link(sites.fontTool, { text: 'google-webfonts-helper' })}.`,
  font_regular: 'Regular (400)',
  font_bold: 'Bold (700)',
  font_normal: 'Normal',
  font_italic: 'Italic',
  storage: 'Storage',
  contactmail_of_instance_instructions:
    'Displayed to visitors to get more informations, recover the password to an account or ask for the general password if there is one.',
  hero_background_color: 'Background color of the home visual',
  text_background_color: 'Background color of the text',
  favicon_image: 'Browser tab icon',
  favicon_image_instr: 'Will appear in browser tab.',
  topbar_image: 'Logo of the top bar',
  topbar_image_instr: 'At the top left of the screen. When clicked, takes you back to the home page.',
  hero_image: 'Home page visual',
  hero_image_instr: '',
  remove_category: 'Delete this list',
  add_category: 'Add a category',
  end: 'End',
  instance_admin_instructions:
    'Can access, modify and delete all content (spaces, projects, accounts, discussion topics). They also have access to these settings and can modify them.',
  instance_contrib_instructions: 'Can only create spaces and manage them.',
  require_signup_to_contribute: 'Require an account to contribute',
  require_mail_to_signup: 'Require an email to create an account',
  enable_events: 'Enable the “events” feature',
  create_this_page: 'Create this page',
  open_terms_page: 'Open the terms of use',
  terms_confidentiality_in_footer: 'Show a link at the bottom of the home page',
  users_must_accept_terms_to_signup: 'Users must accept the terms of use to register',
  open_confidentiality_page: 'Open the confidentiality page',
  terms_confidentiality_infos: `The following fields allow you to create pages specifying the conditions
    of use and the confidentiality rules of your instance.
    A link to these pages can be placed at the bottom of the home page,
    as well as at the bottom of the signup form.
    In France and in all of the countries belonging to the European Union, these pages must be
    completed to inform users of these rules.`,
  cookies_info: `In this version of tresk, know that no tracking is done and that the cookies only contain anonymous technical information
    (like the language, the cameras used, etc.).`,
  enable_indexing: 'Let search engines list this instance',
  remove_permanently: 'Delete contents permanently',
  remove_permanently_true: 'The contents will be deleted permanently and cannot be recovered.',
  remove_permanently_false: 'The contents will be moved to a subfolder (like a trash).',
  upload_max_file_size_in_mo: 'Maximum file size for uploads or captures',
  umo_instructions: 'In megabytes (by default 10 000, so about 10 Go).',
  start_by_uploading_images: 'Start by importing images, then choose where each one appears.',
  enable_chats: 'Enable discussions',
  enable_chats_instructions:
    'The discussion feature allows logged-in users to create topics, then exchange messages based on each topic’s permissions. Visitors who are not logged in cannot create a topic. Once enabled, click the bubble in the top right of the screen to access it.',
  debug_logs: 'Activity logs',
  logs_panel_instructions:
    'This panel shows the available log files from the server. These files contain information about the activity of the application, from its launch to its shutdown (and, in some cases, the reasons for the crash when it happens).',
  no_logs_available: 'No logs available',
  refresh_logs: 'Refresh the list',
  actions: 'Actions',
  session_crashed: 'Session crashed',
  session_running: 'Session running',
  fonts_instr:
    'Fonts are used to display texts in text blocks and publications. Fonts added are available to all users, on the entire instance.',
  launched: 'Launched',
  instance_needs_admin: 'Somebody must administer this place: name somebody else first.',
  storage_folder_is_missing: 'This folder does not exist.',
  storage_folder_is_in_use:
    'The program or the present content lies in this folder, or this folder in it. Choose another one.',
  storage_folder_is_not_empty:
    'This folder holds other files, which everybody in the network could read. Choose an empty one.',
  storage_folder_is_not_writable: 'Nothing can be stored in this folder. Choose another one.',
  content_stays_in_old_folder: 'What exists stays in the old folder: nothing is moved.',
  font_name_is_reserved: 'The program uses this name itself. Choose another one.',
  font_file_unreadable: '{name} is no typeface in woff2 format.',
  list_couldnt_load: 'The list couldn’t be loaded.',
  download_failed: 'The file couldn’t be downloaded.',
} as const
