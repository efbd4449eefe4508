import type { Sites } from '#common/app_infos.ts'
import { link, shown } from './link.ts'

/** Texts are finished when the client is built, but only the settings know where the program is at home. */
type Site = keyof Sites

/** A part of a text that needs the address of a site, and what stands there without one. */
export const ifKnown = (site: Site, text: string, otherwise = '') => `⟦${site}⟧${text}⟦or⟧${otherwise}⟦end⟧`

/** The address in such a part, as people read it. */
export const address = '⟦address⟧'
/** The link in such a part. */
export const ownLink = (title = '', text: string = address) => link('⟦href⟧', { text, title })

/** Words that lead to a site, or stand alone. */
export const linkedTo = (site: Site, text: string, title = '') => ifKnown(site, ownLink(title, text), text)

/** Puts the addresses into a text. */
export const withSites = (text: string, sites: Sites): string =>
  text.replace(/⟦(\w+)⟧(.*?)⟦or⟧(.*?)⟦end⟧/gs, (_part, site: Site, known: string, otherwise: string) => {
    const href = sites[site]
    return href ? known.replaceAll('⟦href⟧', encodeURI(href)).replaceAll(address, shown(href)) : otherwise
  })
