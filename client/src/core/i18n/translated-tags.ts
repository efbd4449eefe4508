const prefixes: Record<string, string | undefined> = { disciplines: 'di_', target_audience: 'ta_' }

/** Tags of these types are stored as short words and shown through the catalogue. */
export function isTranslated(tag_type: string) {
  return tag_type === 'level' || tag_type in prefixes
}

export function translatedPrefix(tag_type: string) {
  return prefixes[tag_type]
}
