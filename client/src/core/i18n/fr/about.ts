/*
 * Gives the French wording for what the program says about itself and its newer versions, key for
 * key with the English table. That table is imported as a type, so it checks the keys here and is
 * not loaded by this import. The helpers of own-sites.ts run while the module loads, and loadTexts
 * lets withSites finish texts with the mark ⟦ afterwards.
 */
import type { about as en } from '../en/about.ts'
import { address, ifKnown, linkedTo, ownLink } from '../own-sites.ts'

/**
 * Sentences differ from the English ones, so each ifKnown part is cut to fit French: the space
 * before the colon lies inside it and disappears along with the link. The first argument (maker,
 * forum, program, source) is a name for the code and stays untranslated, as does {version}:
 * compose looks for exactly that name and would leave a translated one standing in its braces.
 */
export const about: Record<keyof typeof en, string> = {
  current_lang_name: 'Français',
  about_tresk_txt: `tresk est un logiciel libre conçu pour documenter des projets. Il s’adresse aux classes, aux ateliers et à toutes les personnes qui aiment documenter.
    <br><br>L’outil est conçu et développé par
    ${linkedTo('maker', 'Vintral Works', 'Vintral Works')}. Chacun peut suivre ce travail ou y participer sur le forum${ifKnown('forum', ` : ${ownLink()}`)}.`,
  about_tresk_links: `${ifKnown('program', 'Voici quelques autres liens :', 'Bon à savoir :')}
    <ul>
      <li>La dernière version du logiciel est disponible sur la page dédiée${ifKnown('program', ` : ${ownLink('tresk')}`)}</li>
      <li>Le code source se trouve ${ifKnown('source', `ici : ${ownLink('tresk')}`, 'dans le dossier du programme')}</li>
    </ul>`,
  about_tresk_contributors: 'Contributeurs principaux : Vintral Works et de nombreuses autres personnes.',
  latest_version_available: 'Dernière version disponible',
  latest_version_available_instructions: `Recherche automatiquement la dernière version disponible${ifKnown('program', ` sur le site ${address}`)}`,
  check_out_deveruz: `Impossible de récupérer la dernière version disponible.${ifKnown('program', ` Veuillez vous rendre sur ${ownLink()}.`)}`,
  update_available_go_to_deveruz: `Une mise à jour est disponible (version {version}).${ifKnown('program', ` Rendez-vous sur ${ownLink()} pour la télécharger.`)}`,
  no_address_for_versions:
    'Aucune adresse n’est définie pour chercher les nouvelles versions (« sites » dans settings.json).',
  up_to_date: 'tresk est à jour',
  running_newer_version:
    'Vous utilisez une version plus récente que la dernière version disponible ({version}).',
}
