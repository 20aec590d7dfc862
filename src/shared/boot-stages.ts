const BOOT_STAGES = [
  { key: 'database', label: 'Initializing database' },
  { key: 'migrations', label: 'Running migrations' },
  { key: 'services', label: 'Starting services' },
  { key: 'setup', label: 'Checking your setup' },
] as const

/** Never reported: it follows from the others. */
const INTERFACE_BOOT_STAGE = { key: 'interface', label: 'Starting interface' } as const

export const ALL_BOOT_STAGES = [...BOOT_STAGES, INTERFACE_BOOT_STAGE] as const

type BootStageKey = (typeof ALL_BOOT_STAGES)[number]['key']
type BootStageState = 'upcoming' | 'active' | 'complete'

export interface BootState {
  stages: Record<BootStageKey, BootStageState>
  error: { stageKey: string; message: string } | null
}

export type BootProgressEvent =
  | { type: 'stage-start' | 'stage-complete'; stageKey: string }
  | { type: 'stage-error'; stageKey: string; message: string }

export const initialBootState: BootState = {
  stages: {
    database: 'upcoming',
    migrations: 'upcoming',
    services: 'upcoming',
    setup: 'upcoming',
    interface: 'upcoming',
  },
  error: null,
}

export function reduceBootEvent(state: BootState, event: BootProgressEvent): BootState {
  const { stageKey } = event
  if (!isBootStage(state, stageKey)) return state

  const stages = { ...state.stages }
  let { error } = state
  if (event.type === 'stage-error') error = { stageKey, message: event.message }
  else if (event.type === 'stage-complete') stages[stageKey] = 'complete'
  else if (stages[stageKey] !== 'complete') stages[stageKey] = 'active'

  if (stages.interface !== 'complete') {
    stages.interface = error === null && allBootStagesComplete({ stages, error }) ? 'active' : 'upcoming'
  }
  return { stages, error }
}

/** Whether the main process has completed all its stages. The interface stage is the page's and does not count. */
export function allBootStagesComplete(state: BootState): boolean {
  return BOOT_STAGES.every(({ key }) => state.stages[key] === 'complete')
}

function isBootStage(state: BootState, key: string): key is BootStageKey {
  return Object.hasOwn(state.stages, key)
}
