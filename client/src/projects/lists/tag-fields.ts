/** The fields that tag a project, in the order in which they are shown. */
export const tag_fields = [
  'target_audience',
  'disciplines',
  'level',
  'keywords',
  'machines',
  'materials',
] as const
