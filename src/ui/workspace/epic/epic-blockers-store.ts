import type { TrackerParams } from '@shared/issues'
import { createStore } from '@ui/shell'

/** By sub-issue, its siblings that block it. */
export type BlockerEdges = ReadonlyMap<number, number[]>

interface EpicBlockers {
  blockerEdges: BlockerEdges
  loading: boolean
  /** The epic and sub-issues whose blockers the map holds, or that are being fetched. */
  fetched?: { epic: number; children: number[] }
}

/** The blockers within the epic that was shown last. */
export const useEpicBlockersStore = createStore<EpicBlockers>(() => ({ blockerEdges: new Map(), loading: false }))

/** Asks the tracker only for another epic, or when the epic has gained a sub-issue. */
export async function fetchBlockers(epic: number, children: number[], tracker: TrackerParams): Promise<void> {
  const before = useEpicBlockersStore.getState().fetched
  if (before?.epic === epic && children.every((child) => before.children.includes(child))) return
  const fetched = { epic, children }
  useEpicBlockersStore.setState({ fetched, ...(before?.epic !== epic && { loading: true, blockerEdges: new Map() }) })

  const entries = await Promise.all(
    children.map(async (issueNumber) => {
      // A sub-issue whose blockers cannot be read is drawn without arrows.
      const blockers = await WindowBridge.tracker.getBlockerNumbers({ ...tracker, issueNumber }).catch(() => [])
      return [issueNumber, blockers.filter((blocker) => children.includes(blocker))] as const
    }),
  )
  if (useEpicBlockersStore.getState().fetched !== fetched) return
  const blockerEdges = new Map(entries.filter(([, blockers]) => blockers.length > 0))
  useEpicBlockersStore.setState({ blockerEdges, loading: false })
}
