/*
 * Supplies the emoji picker's labels in French or English. The language is read at each call, so a
 * picker made after a change of language gets the new texts.
 */
import { language } from '@/core/i18n/index.ts'

const en = {
  emoji_search: 'Search emoji',
  emoji_not_found: 'No emoji found',
  emoji_recent: 'Recent',
  emoji_people: 'People',
  emoji_nature: 'Animals and nature',
  emoji_foods: 'Foods and drinks',
  emoji_activity: 'Activities',
  emoji_places: 'Places and monuments',
  emoji_objects: 'Objects',
  emoji_symbols: 'Symbols and signs',
  emoji_flags: 'Flags',
  emoji_custom: 'Custom',
  emoji_skins: 'Skin tone',
}

/**
 * The type demands the same keys as in English, so a forgotten translation fails the type check.
 */
const fr: typeof en = {
  emoji_search: 'Rechercher un emoji',
  emoji_not_found: 'Aucun emoji trouvé',
  emoji_recent: 'Récents',
  emoji_people: 'Personnes',
  emoji_nature: 'Animaux et nature',
  emoji_foods: 'Aliments et boissons',
  emoji_activity: 'Activités',
  emoji_places: 'Lieux et monuments',
  emoji_objects: 'Objets',
  emoji_symbols: 'Symboles et signes',
  emoji_flags: 'Drapeaux',
  emoji_custom: 'Personnalisé',
  emoji_skins: 'Couleur de peau',
}

/** The picker's own texts, in the shape that its library asks for. */
export function pickerTexts() {
  const texts = language.value === 'fr' ? fr : en
  // Each name serves twice: as the picker's key and, behind emoji_, as the key of its text. A new
  // one needs a text in both languages, which the cast below would not reveal.
  const categories = [
    'people',
    'nature',
    'foods',
    'activity',
    'places',
    'objects',
    'symbols',
    'flags',
    'custom',
  ]
  return {
    search: texts.emoji_search,
    search_no_results_1: texts.emoji_not_found,
    search_no_results_2: '',
    pick: '',
    categories: {
      search: texts.emoji_search,
      frequent: texts.emoji_recent,
      ...Object.fromEntries(categories.map((name) => [name, texts[`emoji_${name}` as keyof typeof en]])),
    },
    skins: {
      choose: texts.emoji_skins,
      ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((tone) => [tone, tone])),
    },
  }
}
