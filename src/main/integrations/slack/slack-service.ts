import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { logger } from '@main/core/logging/logger'
import {
  SlackNotificationService,
  SlackNotificationServiceSendMessageResponseSchema,
  SlackNotificationServiceTestConnectionResponseSchema,
} from '@shared/schema/havrindel/v1/slack_notification_pb'
import { sendSlackMessage, testSlackConnection } from './slack-api'

interface SlackNeeds {
  getToken(): Promise<string | undefined>
  getSettings(): { slackChannel: string; slackHumanName: string }
}

const NO_TOKEN = { success: false, message: 'No Slack credential configured' }

export function registerSlackNotificationService(registry: ServiceRegistry, needs: SlackNeeds): void {
  registerService(registry, SlackNotificationService, {
    async testConnection() {
      const token = await needs.getToken()
      const result = token ? await testSlackConnection(token) : NO_TOKEN
      return create(SlackNotificationServiceTestConnectionResponseSchema, result)
    },

    async sendMessage({ channel, text }) {
      const token = await needs.getToken()
      const result = token ? await sendSlackMessage(token, channel, text, needs.getSettings().slackHumanName) : NO_TOKEN
      return create(SlackNotificationServiceSendMessageResponseSchema, result)
    },
  })
}

interface StatusUpdate {
  tabName: string
  /** Wins over the channel of the settings. */
  projectChannel?: string
  message: string
}

/** Posts an agent's status line, when there is a token and a channel. A refusal is only logged. */
export async function sendTellIvraSlackNotification(update: StatusUpdate, needs: SlackNeeds): Promise<void> {
  const token = update.message && (await needs.getToken())
  if (!token) return
  const { slackChannel, slackHumanName } = needs.getSettings()
  const channel = update.projectChannel || slackChannel
  if (!channel) return
  const sender = slackHumanName ? `${slackHumanName}:${update.tabName}` : update.tabName
  const text = escapeMarkup(`[${sender}] ${update.message}`)
  const { success, message } = await sendSlackMessage(token, channel, text, slackHumanName)
  if (!success) logger.error('slack', 'postStatus', `Nothing was posted to the channel "${channel}": ${message}`)
}

/** Unescaped, an agent's "<!channel>" would notify everyone. */
function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
