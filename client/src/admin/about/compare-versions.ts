/** Below zero when the first is the older one, above when it is newer; `NaN` when they have no order. */
export function compareVersions(one: string, other: string): number {
  const [a, b] = [one, other].map((version) => version.split('.').map(Number)) as [number[], number[]]
  const differences = [0, 1, 2].map((place) => a[place]! - b[place]!)
  return differences.find((difference) => difference !== 0) ?? 0
}
