import type { about as en } from '../en/about.ts'
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

export const about: Partial<Record<keyof typeof en, string>> = {
  current_lang_name: 'Italiano',
  about_tresk_txt: `tresk è un software libero pensato per documentare progetti. È fatto per le classi, i laboratori e tutte le persone a cui piace documentare.
    <br><br>Lo strumento è progettato e sviluppato da
    ${link(sites.maker, { text: 'Vintral Works', title: 'Vintral Works' })}. Chiunque può seguire questo lavoro o parteciparvi sul forum:
    ${link(sites.forum)}.`,
  about_tresk_links: `Ecco alcuni altri link:
    <ul>
      <li>L'ultima versione del software è disponibile alla pagina dedicata: ${link(sites.product, { title: 'tresk' })}</li>
      <li>Il codice sorgente è disponibile qui: ${link(sites.source, { title: 'tresk' })}</li>
    </ul>`,
  about_tresk_contributors: 'Contributori principali: Vintral Works e molti altri partecipanti.',
}
