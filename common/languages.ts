/** The languages of the interface, under their own names. Each has its texts in `client/src/core/i18n/<code>`. */
export const languages = { fr: 'Français', en: 'English', it: 'Italian' } as const

export type LanguageCode = keyof typeof languages
export const language_codes = Object.keys(languages) as LanguageCode[]
