import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { callsOf } from '@main/core/calls/service-registry'
import { LogBuffer } from '@main/core/logging/log-buffer'
import { initLogger } from '@main/core/logging/logger'
import { SlackNotificationService } from '@shared/schema/havrindel/v1/slack_notification_pb'
import { expect, it, onTestFinished } from 'vitest'
import { startService } from '../../../test/builders/http-server'
import { replacePublicHosts } from '../../../test/builders/public-hosts'
import { createProjectWithTools } from '../../../test/builders/tool-calls'
import { wireSlack } from './wire-slack'

it("posts an agent's status, escaped, to the project's channel or else to that of the settings", async () => {
  const answers = { 'POST /api/chat.postMessage': { ok: true, error: '' }, 'POST /api/auth.test': { ok: false } }
  const { url, requests } = await startService(answers)
  replacePublicHosts({ slack: url })
  const { registry, connection, credentials, repository, openTab, statusUpdates } = await createProjectWithTools()
  const slack = wireSlack({ registry, connection })
  const { id, call } = await openTab('Ada', 'worker')
  await call('tell_ivra', { type: 'ivra.v1.statusUpdate', body: { message: 'Testing' } })
  expect(statusUpdates).toEqual([[id, 'Testing']])

  connection.run("UPDATE settings SET slack_channel = '#all'")
  await slack.postStatus(id, 'Without a token')
  await credentials.setCredential({ provider: 'slack', credential: { token: 'xoxb-secret' } })
  await slack.postStatus(id, '')
  await slack.postStatus(id, '<!channel> & co')

  const path = join(repository.path, '.ivra', 'workflows.json')
  const workflow = JSON.parse(readFileSync(path, 'utf8'))
  writeFileSync(path, JSON.stringify({ ...workflow, notifications: { slack: { channel: '#shop' } } }))
  connection.run("UPDATE settings SET slack_human_name = 'Grace'")
  await slack.postStatus(id, 'Done')

  expect(requests.map(({ body }) => JSON.parse(body))).toEqual([
    { channel: '#all', text: '[Ada] &lt;!channel&gt; &amp; co' },
    { channel: '#shop', text: '[Grace:Ada] Done', username: 'Grace' },
  ])
  expect(requests[0]?.headers.authorization).toBe('Bearer xoxb-secret')

  const log = new LogBuffer({ log() {} })
  initLogger(log)
  onTestFinished(() => initLogger(undefined))
  answers['POST /api/chat.postMessage'] = { ok: false, error: 'channel_not_found' }
  await slack.postStatus(id, 'Lost')
  expect(log.getEntries().map(({ message }) => message)).toContainEqual(
    'Nothing was posted to the channel "#shop": Slack error: channel_not_found',
  )

  expect(await callsOf(registry, SlackNotificationService).testConnection()).toMatchObject({
    success: false,
    message: 'Slack error: unknown',
  })
})
