import type { about as en } from '../en/about.ts'
import { sites } from '../../sites.ts'
import { link, shown } from '../link.ts'

export const about: Record<keyof typeof en, string> = {
  current_lang_name: 'Français',
  about_tresk_txt: `tresk est un logiciel libre conçu pour documenter des projets. Il s’adresse aux classes, aux ateliers et à toutes les personnes qui aiment documenter.
    <br><br>L’outil est conçu et développé par
    ${link(sites.maker, { text: 'Vintral Works', title: 'Vintral Works' })}. Chacun peut suivre ce travail ou y participer sur le forum :
    ${link(sites.forum)}.`,
  about_tresk_links: `Voici quelques autres liens :
    <ul>
      <li>La dernière version du logiciel est disponible sur la page dédiée : ${link(sites.product, { title: 'tresk' })}</li>
      <li>Le code source se trouve ici : ${link(sites.source, { title: 'tresk' })}</li>
    </ul>`,
  about_tresk_contributors: 'Contributeurs principaux : Vintral Works et de nombreuses autres personnes.',
  latest_version_available: 'Dernière version disponible',
  latest_version_available_instructions: `Recherche automatiquement la dernière version disponible sur le site ${shown(sites.product)}`,
  check_out_deveruz: `Impossible de récupérer la dernière version disponible. Veuillez vous rendre sur ${link(sites.product)}.`,
  update_available_go_to_deveruz: `Une mise à jour est disponible (version {version}). Rendez-vous sur ${link(sites.product)} pour la télécharger.`,
  up_to_date: 'tresk est à jour',
  running_newer_version:
    'Vous utilisez une version plus récente que la dernière version disponible ({version}).',
}
