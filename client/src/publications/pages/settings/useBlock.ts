import type { PublicationRecord } from '#common/publications.ts'
import { useFieldSave } from '@/kit/saving/useFieldSave.ts'

type Value = number | boolean
/** An emptied number is an empty text. */
type Draft<Fields> = { [Name in keyof Fields]: Fields[Name] | (Fields[Name] extends number ? '' : never) }

/** Settings of a publication that are edited together; what is emptied stays as it is stored. */
export function useBlock<Fields extends { [Name in keyof Fields]: Value }>(
  publication: () => PublicationRecord,
  defaults: Fields,
) {
  const names = Object.keys(defaults) as (keyof Fields & string)[]
  const pick = (valueOf: (name: keyof Fields & string) => unknown) =>
    Object.fromEntries(names.map((name) => [name, valueOf(name)])) as Draft<Fields>

  const stored = () => pick((name) => publication()[name] || defaults[name])
  const { draft, save, ...state } = useFieldSave({
    stored,
    path: () => publication().$path,
    fields: (value) => ({ ...value }),
    keep_draft: true,
  })

  return {
    ...state,
    draft,
    save: () => save(pick((name) => (draft.value[name] === '' ? stored()[name] : draft.value[name]))),
  }
}
