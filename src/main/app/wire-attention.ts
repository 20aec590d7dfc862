import { createAttentionNotifications } from '@main/core/notifications/attention'
import { projectLookups } from '@main/projects'
import type { Core } from './wire-core'

/** The system notifications about agents. */
export function wireAttention(core: Core) {
  const attention = createAttentionNotifications({
    ...core,
    ...projectLookups(core.connection),
    platform: process.platform,
  })
  core.shell.on('window-focus', attention.reset)
  return attention
}

export type Attention = ReturnType<typeof wireAttention>
