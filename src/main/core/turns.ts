/** Runs what has the same key one after the other, whether or not the last one has failed. */
export function createTurns() {
  const last = new Map<string, Promise<void>>()

  return <Result>(key: string, work: () => Promise<Result>): Promise<Result> => {
    const turn = (last.get(key) ?? Promise.resolve()).then(work)
    const forget = () => {
      if (last.get(key) === settled) last.delete(key)
    }
    const settled = turn.then(forget, forget)
    last.set(key, settled)
    return turn
  }
}
