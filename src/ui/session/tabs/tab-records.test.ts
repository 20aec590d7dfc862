// @vitest-environment happy-dom
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { updateTabSessionId } from './tab-records'
import { appendTab, useTabs } from './tabs-store'

it('keeps what a window knows of a live session when the tab is stored anew', () => {
  const ada = createAgentTab('Ada', 'worker', { session: { sdk: true }, isCompleted: true })
  const bob = createAgentTab('Bob', 'worker')
  const renamed = createAgentTab('Ada', 'reviewer', { session: { pty: true }, pullRequest: { number: 3, url: 'u' } })
  for (const tab of [ada, bob, renamed]) appendTab(tab)
  expect(useTabs.getState().tabs).toEqual([{ ...renamed, session: { sdk: true }, isCompleted: true }, bob])
})

it('clears a session id rather than storing an empty one', async () => {
  const sent: unknown[] = []
  mainProcess.answerCall(RepositoryWindowService.method.updateTabSessionId, ({ sessionId }) => {
    sent.push(sessionId)
    return {}
  })
  for (const sessionId of ['s1', '', undefined]) await updateTabSessionId('t1', sessionId)
  expect(sent).toEqual(['s1', undefined, undefined])
})
