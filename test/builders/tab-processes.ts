import type { TabProcesses } from '@main/projects'

/** What the projects' service needs from higher subsystems, for tests in which no agent runs. */
export const withoutAgents = {
  processes: {
    has: () => false,
    end: async () => {},
    endOfProject: async () => {},
    endAll: async () => {},
  } as TabProcesses,
  usage: {},
}
