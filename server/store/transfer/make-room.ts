const many = 1000

/**
 * Ends what strangers leave open by the thousand, given where each comes from: of the older half, what was used least. Whoever
 * has most of it gives way: others may be behind a slow line. Where nobody has many, all count.
 */
export function makeRoom<One>(
  open: Map<One, string>,
  end: (one: One) => void,
  useOf: (one: One) => number = () => 0,
) {
  const of_households = [...Map.groupBy(open.keys(), (one) => open.get(one)).values()]
  const most = of_households.sort((one, other) => other.length - one.length)[0]!
  const leaving = most.length > many ? most : [...open.keys()]
  const older = leaving.slice(0, leaving.length / 2).map((one) => ({ one, use: useOf(one) }))
  for (const { one } of older.sort((a, b) => a.use - b.use).slice(0, many)) end(one)
}
