/** Brings what one person added and removed into the list that somebody else saved meanwhile. */
export function mergeLists<T>({ before, mine, theirs }: { before: T[]; mine: T[]; theirs: T[] }): T[] {
  const stays = theirs.filter((entry) => mine.includes(entry) || !before.includes(entry))
  const added = mine.filter((entry) => !before.includes(entry) && !theirs.includes(entry))
  return [...stays, ...added]
}
