const many = 1000

/**
 * Ends the oldest of what strangers leave open by the thousand, given where each comes from. Whoever has most of it gives way:
 * others may be behind a slow line. Where nobody has many, the oldest go.
 */
export function makeRoom<One>(open: Map<One, string>, end: (one: One) => void) {
  const of_households = [...Map.groupBy(open.keys(), (one) => open.get(one)).values()]
  const most = of_households.sort((one, other) => other.length - one.length)[0]!
  const leaving = most.length > many ? most : [...open.keys()]
  for (const one of leaving.slice(0, many)) end(one)
}
