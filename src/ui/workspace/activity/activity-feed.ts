import type { ActivityLogEntry } from '@ui/session/activity'
import type { PermissionPrompt, StructuredChoice } from '@ui/session/conversation'

export type ActivityFeedItem = { key: string; time: string } & (
  | { kind: 'activity'; entry: ActivityLogEntry }
  | { kind: 'prompt'; prompt: PermissionPrompt; position: number; total: number }
  | { kind: 'structured_choice'; choice: StructuredChoice }
)

/** Oldest first. At equal times, log entries come before prompts, and those before questions. */
export function buildActivityFeed(
  activityLog: readonly ActivityLogEntry[],
  prompts: ReadonlyMap<string, readonly PermissionPrompt[]>,
  choices: ReadonlyMap<string, StructuredChoice>,
): ActivityFeedItem[] {
  const items: ActivityFeedItem[] = []
  for (const entry of activityLog) {
    items.push({ kind: 'activity', key: `activity-${entry.id}`, time: entry.timestamp, entry })
  }
  for (const queue of prompts.values()) {
    for (const [index, prompt] of queue.entries()) {
      const key = `prompt-${prompt.tabId}-${prompt.toolUseID}`
      items.push({ kind: 'prompt', key, time: prompt.receivedAt, prompt, position: index + 1, total: queue.length })
    }
  }
  for (const choice of choices.values()) {
    items.push({ kind: 'structured_choice', key: `choice-${choice.tabId}`, time: choice.receivedAt, choice })
  }
  return items.sort((a, b) => Date.parse(a.time) - Date.parse(b.time))
}
