import { CodedError } from '#common/errors.ts'
import { areUnchanged } from '#common/field-marks.ts'
import type { Fields } from '#common/records.ts'
import type { FieldDeclaration } from '#common/schema.ts'
import { dev } from '../../log/dev-log.ts'
import { isForPeople, systemFields } from '../schema.ts'
import { storable } from './copy.ts'
import { asSeen, firstFree } from './names.ts'
import { hashPassword } from './passwords.ts'

type Declarations = Record<string, FieldDeclaration>

/** What lists are sorted by and people are told apart by. */
const isName = (name: string) =>
  /^(email|contactmail_of_instance|(.+_)?(name|title)(_of_instance)?)$/.test(name)

/** In bytes: a few lines. Menus, lists and addresses are made of them. */
const longest_name = 1000

const holdsRecord = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.some(holdsRecord)
    : typeof value === 'object' && value !== null && !(value instanceof Date)

/** The paths of accounts, or a word such as `everyone`. */
export const isPeople = (value: unknown) =>
  typeof value === 'string' || (Array.isArray(value) && value.every((path) => typeof path === 'string'))

const accepts: Record<FieldDeclaration['type'], (value: unknown, name: string) => boolean> = {
  // Several text fields hold lists, such as `level` and `target_audience`, and `is_css_styles` is a switch.
  string: (value, name) => (isName(name) ? typeof value === 'string' : !holdsRecord(value)),
  object: () => true,
  people: isPeople,
  array: Array.isArray,
  number: Number.isFinite,
  boolean: (value) => typeof value === 'boolean',
}

/**
 * The fields that a write may store, in the order of their declarations. Null takes a field away, except one that
 * is required.
 */
export function validateMeta({
  fields = {},
  new_meta,
  context = 'creation',
}: {
  fields?: Declarations
  new_meta: Fields
  context?: 'creation' | 'update'
}): Fields {
  const declarations = { ...fields, ...systemFields }
  // the date of an upload and the address that somebody wishes are no fields, and no mistake either
  const isMeant = (name: string) => isForPeople(name) && name !== 'requested_slug'
  // a request may name a hundred thousand of them
  const unknown = Object.keys(new_meta).filter((name) => isMeant(name) && !Object.hasOwn(declarations, name))
  for (const name of unknown.slice(0, 20)) dev.error(`Field "${name}" is not defined in schema`)
  // who adds a field forgets the schema once: the answer of `npm run dev` says so
  if (dev.isLivereload() && context === 'update' && unknown.length) {
    const advice = `Add ${unknown.join()} to the schema in settings_base.json`
    throw new CodedError('field_not_in_schema', advice, advice)
  }

  const kept: Fields = {}
  for (const [name, { type, required }] of Object.entries(declarations)) {
    const value = Object.hasOwn(new_meta, name) ? new_meta[name] : undefined
    if (isName(name) && typeof value === 'string' && Buffer.byteLength(value) > longest_name)
      throw new CodedError('record_too_long', `${name} may hold ${longest_name} bytes`)
    const is_removed = value === null && context === 'update' && !required
    if (is_removed || (value !== undefined && value !== null && accepts[type](value, name)))
      kept[name] = value
    else if (required && context === 'creation')
      throw new CodedError('required_field_missing', `Required field ${name} is missing`)
  }
  return kept
}

/**
 * A stored record as its readers can bear it: a name was once taken whatever it was, and archives and people who write records
 * by hand may put a word where a list belongs.
 */
export function bearable<T extends Fields>(record: T, fields: Declarations = {}): T {
  const isBorne = (name: string) => {
    const { type } = fields[name] ?? systemFields[name] ?? {}
    return (type !== 'array' && type !== 'people') || accepts[type](record[name], name)
  }
  const odd = Object.keys(record).filter((name) =>
    isName(name) ? typeof record[name] !== 'string' : !isBorne(name),
  )
  if (odd.length === 0) return record
  const text = (value: unknown) => (typeof value === 'object' ? '' : String(value))
  // the next word that somebody adds would replace one that isn't shown
  const list = (value: unknown) => (typeof value === 'string' && value ? [value] : undefined)
  const borne = odd.map((name) => [name, (isName(name) ? text : list)(record[name])])
  return { ...record, ...Object.fromEntries(borne) }
}

/** The unique fields that a record sets, in the order of their declarations. */
export function uniqueFieldsIn({ fields = {}, meta }: { fields?: Declarations; meta: Fields }): string[] {
  return Object.keys(fields).filter((name) => {
    const value = meta[name]
    return fields[name]!.unique && (typeof value === 'string' || Array.isArray(value)) && value.length > 0
  })
}

/** Refuses, or corrects to `value-1`, what a sibling already holds in a unique field. */
export function checkFieldUniqueness({
  fields,
  meta,
  siblings_folders,
  handle_duplicates = 'throw',
}: {
  fields?: Declarations
  meta: Fields
  siblings_folders: Fields[]
  handle_duplicates?: 'throw' | 'correct'
}): Fields {
  const checked = { ...meta }
  for (const name of uniqueFieldsIn({ fields, meta })) {
    const value = meta[name]
    // by marks that turn words round, `driB sM` would be read as `Ms Bird`
    if (typeof value === 'string') checked[name] = value.replace(/\p{Bidi_Control}/gu, '')
    const asCompared = (value: unknown) => JSON.stringify(typeof value === 'string' ? asSeen(value) : value)
    const taken = new Set(siblings_folders.map((sibling) => asCompared(sibling[name])))
    const isTaken = (value: unknown) => taken.has(asCompared(value))
    if (!isTaken(checked[name])) continue
    if (handle_duplicates === 'throw')
      throw new CodedError(
        'unique_field_taken',
        `Field "${name}" supposed to be unique, is already taken`,
        name,
      )
    checked[name] = firstFree(String(checked[name]), isTaken)
  }
  return checked
}

export const SHOWN_PASSWORD = '_active'

/** What readers see in place of a password. */
export const maskPassword = <T extends Fields>(meta: T): T =>
  meta.$password ? { ...meta, $password: SHOWN_PASSWORD } : meta

/**
 * Puts the stored form in place of a submitted password; the mask that readers see is no password. To be done before a turn
 * is taken: in it, others would wait for all the passwords that somebody sets at once.
 */
export async function protectPassword(fields: Fields): Promise<Fields> {
  const { $password, ...others } = fields
  if ($password === '' || $password === null) return fields
  if (typeof $password !== 'string' || $password === SHOWN_PASSWORD) return others
  return { ...others, $password: await hashPassword({ password: $password }) }
}

/** Refuses a change that was made from another state than the one that people are shown now. */
export async function demandKnown(known: string | undefined, shown: () => Promise<Fields>): Promise<void> {
  if (known && !areUnchanged(known, await shown())) throw new CodedError('changed_meanwhile')
}

/** What a write changed, as its caller may know it; null stands for a field that went. */
export function changedFields(before: Fields, written: Fields): Fields {
  // to write out a long list takes its time: what nobody touched is still the same one
  const touched = Object.entries(written).filter(([name, value]) => value !== before[name])
  const after = storable(Object.fromEntries(touched))
  const changed = touched.filter(
    ([name]) => name === '$date_modified' || JSON.stringify(after[name]) !== JSON.stringify(before[name]),
  )
  return maskPassword(Object.fromEntries(changed.map(([name]) => [name, after[name] ?? null])))
}
