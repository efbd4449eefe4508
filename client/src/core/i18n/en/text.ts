/**
 * Labels the tools around a text in English; with neither braces nor bars in them, compose returns
 * these strings unchanged.
 */
export const text = {
  recent: 'Recent',
  ancient: 'Ancient',
  current: 'Current',
  list_of_versions: 'List of versions',
  restore_this_version: 'Restore this version',
  text_size: 'Text size',
  history: 'History',
  markdown_help: 'Text formatting (markdown) help',
  choose_emoji: 'Choose emoji',
  copied: 'Copied!',
  copy_to_clipboard: 'Copy to clipboard',
} as const
