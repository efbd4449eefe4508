type Files = typeof import('node:fs')

/** What a sync program has taken away for a while: it is listed, but can't be read. */
export const away = new Set<string>()

/** For `vi.mock('node:fs')`. */
export function withoutAway(fs: Files) {
  const readFileSync = ((full_path: string, options: 'utf8') => {
    if (away.has(full_path)) throw Object.assign(new Error('Away'), { code: 'EIO' })
    return fs.readFileSync(full_path, options)
  }) as unknown as Files['readFileSync']
  return { ...fs, default: { ...fs, readFileSync }, readFileSync }
}
