import { app_infos } from './app-infos.ts'

/** The window's title: what the page shows, and whose instance it is. */
export function updateDocumentTitle(part?: string) {
  const instance = app_infos.instance_meta.name || 'tresk'
  document.title = part ? `${part} - ${instance}` : instance
}
