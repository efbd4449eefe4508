/** The full address of a media of ours. A path that leads to another site, such as `//example.org/a.pdf`, has none. */
export function ownMediaAddress(path: unknown): string | undefined {
  if (typeof path !== 'string' || !/^\/[^/\\]/.test(path)) return undefined
  // Names may hold signs that end an address's path.
  const address = new URL(path.split('/').map(encodeURIComponent).join('/'), location.origin)
  return address.origin === location.origin ? address.href : undefined
}
