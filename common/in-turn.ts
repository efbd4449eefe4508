const last = new Map<string, Promise<unknown>>()

/** Runs the jobs of one key one after the other; a failed job doesn't hold up the next. */
export function inTurn<T>(key: string, job: () => Promise<T>): Promise<T> {
  const turn = (last.get(key) ?? Promise.resolve()).then(job, job)
  const leave = () => {
    if (last.get(key) === turn) last.delete(key)
  }
  last.set(key, turn)
  turn.then(leave, leave)
  return turn
}
