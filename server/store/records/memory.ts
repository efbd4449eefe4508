import { LRUCache } from 'lru-cache'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { copy } from './copy.ts'

/**
 * Keeps the records that were read from disk. It has copies of its own: whoever changes what they stored or got
 * changes nothing here.
 */
let records: LRUCache<string, object> | undefined
const texts = new WeakMap<object, string>()
/** Readings from disk that are under way; a change of the record takes its reading off this list. */
const readings = new Map<string, Promise<object>>()

const DAY = 86_400_000

function init() {
  const { lruCacheMax, lruCacheMaxSize } = runtime.settings
  records = new LRUCache({
    max: lruCacheMax,
    maxSize: lruCacheMaxSize,
    sizeCalculation: (record) => textOf(record).length,
    // What couldn't be shown when it was read, such as a model on a busy machine, is tried again.
    ttl: DAY,
    ttlResolution: 60_000,
  })
}

/** A kept record as JSON. Nobody changes what is kept, so it is written out once, however many ask for it. */
export function textOf(record: object): string {
  const text = texts.get(record) ?? JSON.stringify(record)
  texts.set(record, text)
  return text
}

function get<Value extends object>({ key }: { key: string }): Value | undefined {
  return copy(kept<Value>(key))
}

/** For those who change nothing in it. */
function kept<Value extends object>(key: string): Readonly<Value> | undefined {
  const record = records?.get(key)
  dev.logfunction(record ? `has cache for ${key}` : `no cache for ${key}`)
  return record as Value | undefined
}

function set({ key, value }: { key: string; value: object }) {
  if (!records) return
  dev.logfunction(`set ${key}`)
  records.set(key, copy(value))
}

/** To be called once a change has been written, or the next reader could keep what was there before. */
function remove({ key }: { key: string }) {
  dev.logfunction(`delete ${key}`)
  readings.delete(key)
  records?.delete(key)
}

/** Forgets a path and everything below it. */
function removeBelow({ path }: { path: string }) {
  for (const key of [...(records?.keys() ?? []), ...readings.keys()]) {
    if (key === path || key.startsWith(`${path}/`)) remove({ key })
  }
}

interface Asked<Value> {
  key: string
  fromDisk: () => Promise<Value>
}

/**
 * The kept record, or what `fromDisk` reads. Those who ask at the same time share one reading, and a reading that
 * began before a change is not kept after it.
 */
const read = async <Value extends object>(asked: Asked<Value>): Promise<Value> =>
  copy((await look(asked)) as Value)

/** The same record as it is kept, for those who change nothing in it: copies of hundreds take their time. */
async function look<Value extends object>({ key, fromDisk }: Asked<Value>): Promise<Readonly<Value>> {
  const found = kept<Value>(key) ?? (readings.get(key) as Promise<Value> | undefined)
  if (found) return found

  const reading = fromDisk()
  readings.set(key, reading)
  try {
    const value = await reading
    if (readings.get(key) === reading) records?.set(key, value)
    return value
  } finally {
    if (readings.get(key) === reading) readings.delete(key)
  }
}

export const cache = { init, get, kept, set, delete: remove, deleteBelow: removeBelow, read, look }
