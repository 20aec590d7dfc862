import { logger } from '@main/core/logging/logger'
import { readSettings } from '@main/core/settings/settings-service'
import { readStoredAccounts } from '@main/integrations'
import { findTab, resolveWorkflowConfig } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import type { Core } from './wire-core'

export type Slack = ReturnType<typeof wireSlack>

/** Slack notifications, for builds that offer them. */
export function wireSlack({ registry, connection }: Pick<Core, 'registry' | 'connection'>) {
  const needs = {
    getToken: async () => (await readStoredAccounts(registry)).slack?.token,
    getSettings: () => readSettings(connection),
  }
  const loaded = import('@main/integrations/slack').then((slack) => {
    slack.registerSlackNotificationService(registry, needs)
    return slack
  })

  return {
    test: async (token: string) => (await loaded).testSlackConnection(token),

    /** Never rejects: an agent's status update does not depend on Slack. */
    async postStatus(tabId: string, message: string): Promise<void> {
      try {
        const tabName = findTab(connection, tabId)?.name
        if (tabName === undefined) return
        const projectChannel = resolveWorkflowConfig(connection, tabId)?.notifications?.slack?.channel
        await (await loaded).sendTellIvraSlackNotification({ tabName, projectChannel, message }, needs)
      } catch (error) {
        logger.debug('mcp', 'tellIvra', `Slack notification failed: ${errorMessageOf(error)}`)
      }
    },
  }
}
