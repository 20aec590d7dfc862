import { findTab, storeLaunchParams } from '@main/projects'
import { type AskedRun, parseLaunchParams } from '@shared/launch-params'
import type { RecorderNeeds } from './record-answer'

export type TurnEvent =
  'working' | 'asking' | 'finished' | 'stopped' | 'ended' | 'background begun' | 'background ended'

interface TurnState {
  turn: AskedRun['turn']
  hasBackgroundTasks: boolean
}

/** Stores what each tab's agent is doing. When Ivra starts and finds it there, the turn was cut off. */
export function createTurnRecorder(needs: RecorderNeeds) {
  const states = new Map<string, TurnState & { runId: string }>()

  return (tabId: string, event: TurnEvent): void => {
    const runId = needs.presentRuns.get(tabId)
    // The last records of a terminal agent are read when Ivra has ended it.
    if (!runId) return
    const known = states.get(tabId)
    const before = known?.runId === runId ? known : undefined
    const state = advance(before ?? { turn: undefined, hasBackgroundTasks: false }, event)
    states.set(tabId, { ...state, runId })
    // The tab's record still has the state of an earlier run at the first event.
    if (before && before.turn === state.turn) return
    const { run } = parseLaunchParams(findTab(needs.connection, tabId)?.launch_params)
    if (run) storeLaunchParams(needs.connection, tabId, { run: { ...run, turn: state.turn } })
  }
}

function advance(state: TurnState, event: TurnEvent): TurnState {
  const whenIdle = state.turn === 'stopped' || event === 'stopped' ? 'stopped' : undefined
  const whenOver = (hasBackgroundTasks: boolean) => (hasBackgroundTasks ? 'background' : whenIdle)
  const isOver = !state.turn || state.turn === 'background' || state.turn === 'stopped'
  switch (event) {
    case 'working':
      return { ...state, turn: 'working' }
    case 'asking':
      // An agent asks within its turn. One whose turns are not reported would stay in this state.
      return isOver ? state : { ...state, turn: 'asking' }
    case 'finished':
    case 'stopped':
      return { ...state, turn: whenOver(state.hasBackgroundTasks) }
    case 'ended':
      return { hasBackgroundTasks: false, turn: 'ended' }
    default: {
      const hasBackgroundTasks = event === 'background begun'
      return { hasBackgroundTasks, turn: isOver ? whenOver(hasBackgroundTasks) : state.turn }
    }
  }
}
