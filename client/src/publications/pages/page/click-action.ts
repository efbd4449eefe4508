import type { ModuleRecord } from '#common/publications.ts'
import { hub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { withProtocol } from '@/core/medias/embeds.ts'
import { openLink, safeLink } from '@/core/values/links.ts'

interface Action {
  /** Short enough for a small button. */
  sign: string
  title: string
  /** Where it leads outside the publication. */
  href?: string
  act: () => void
}

/** What a click on a module does, when it does anything. */
export function actionOf({ on_click }: ModuleRecord): Action | undefined {
  const { type, url, page_id } = on_click ?? {}
  if (type === 'url' && url) {
    const address = url.startsWith('mailto:') ? url : withProtocol(url)
    return { sign: 'www', title: t('open_webpage'), href: safeLink(address), act: () => openLink(address) }
  }
  if (type !== 'page' || !page_id) return undefined
  return {
    sign: t('page'),
    title: t('navigate_to_page'),
    act: () => hub.emit('publication.togglePage', page_id),
  }
}
