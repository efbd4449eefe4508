import { isOwnMachine } from '#common/addresses.ts'
import { app_infos } from './app-infos.ts'
import { is_captured } from './publication-ready.ts'

/**
 * Where people reach this instance, for the codes in what is printed. Some pages were opened at an address that means
 * nothing to others: captures, files on a disk, and all that is opened on the machine that runs tresk. They are told
 * the right one.
 */
export function publicAddress(): string {
  const is_told = app_infos.page_is_standalone_html || isOwnMachine(location.hostname)
  const told = is_captured
    ? new URLSearchParams(location.search).get('public_address')
    : is_told && app_infos.public_address
  return (told || location.origin).replace(/\/$/, '')
}
