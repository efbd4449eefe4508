import { app_infos } from './app-infos.ts'
import { is_captured } from './publication-ready.ts'

/**
 * Where people reach this instance, for what is printed. A page that the server captures was opened at an address that
 * only the server knows, and one on a disk at none; both were told the right one.
 */
export function publicAddress(): string {
  const told = app_infos.public_address
  return told && (is_captured || app_infos.page_is_standalone_html) ? told : location.origin
}
