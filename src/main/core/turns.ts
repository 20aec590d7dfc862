/** A queue per key: tasks with the same key run one after another, also after a failure. */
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
