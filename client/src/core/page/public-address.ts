import { app_infos } from './app-infos.ts'
import { is_captured } from './publication-ready.ts'

/**
 * Where people reach this instance, for the codes in what is printed. Pages that the server captures, and those on a
 * disk, were opened at an address that means nothing to others: they are told the right one.
 */
export function publicAddress(): string {
  const told = is_captured
    ? new URLSearchParams(location.search).get('public_address')
    : app_infos.page_is_standalone_html && app_infos.public_address
  return (told || location.origin).replace(/\/$/, '')
}
