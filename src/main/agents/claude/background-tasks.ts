import type { AgentMessage } from '@shared/agent-sessions'

/** Whether a "background_tasks_changed" record lists tasks that the agent has started itself. */
export function hasBackgroundTasks(record: (AgentMessage & { tasks?: { ambient?: boolean }[] }) | undefined): boolean {
  return record?.tasks?.some(({ ambient }) => !ambient) ?? false
}
