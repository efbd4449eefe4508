/*
 * Gives the Italian texts that present the program, its makers and where to find it. Several
 * sentences are assembled as the module loads, with wording that depends on which sites are known.
 */
import type { about as en } from '../en/about.ts'
import { ifKnown, linkedTo, ownLink } from '../own-sites.ts'

/**
 * The third argument of ifKnown is the wording for an unknown site: without a source address, the
 * sentence says the code is "nella cartella del programma". The colon before a link sits inside
 * the optional piece, so it goes when the link does.
 */
export const about: Partial<Record<keyof typeof en, string>> = {
  current_lang_name: 'Italiano',
  about_tresk_txt: `tresk è un software libero pensato per documentare progetti. È fatto per le classi, i laboratori e tutte le persone a cui piace documentare.
    <br><br>Lo strumento è progettato e sviluppato da
    ${linkedTo('maker', 'Vintral Works', 'Vintral Works')}. Chiunque può seguire questo lavoro o parteciparvi sul forum${ifKnown('forum', `: ${ownLink()}`)}.`,
  about_tresk_links: `${ifKnown('program', 'Ecco alcuni altri link:', 'Buono a sapersi:')}
    <ul>
      <li>L'ultima versione del software è disponibile alla pagina dedicata${ifKnown('program', `: ${ownLink('tresk')}`)}</li>
      <li>Il codice sorgente è disponibile ${ifKnown('source', `qui: ${ownLink('tresk')}`, 'nella cartella del programma')}</li>
    </ul>`,
  no_address_for_versions:
    'Nessun indirizzo è impostato per cercare le nuove versioni (“sites” in settings.json).',
  about_tresk_contributors: 'Contributori principali: Vintral Works e molti altri partecipanti.',
}
