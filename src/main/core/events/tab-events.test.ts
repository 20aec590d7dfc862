import type { ShellWindow } from '@main/desktop/shell'
import { expect, it } from 'vitest'
import { createBroadcastIvraEvent } from './tab-events'

const startup = { id: 1, destroyed: false } as ShellWindow
const alpha = { id: 2, destroyed: false } as ShellWindow
const beta = { id: 3, destroyed: false } as ShellWindow
const closed = { id: 4, destroyed: true } as ShellWindow
const projectOfTab: Record<string, string> = { alphaTab: 'alpha', closedTab: 'closed' }

it.each([
  { about: 'no tab', tabId: '', reaches: [startup, alpha, beta] },
  { about: 'a tab', tabId: 'alphaTab', reaches: [alpha] },
  { about: 'a tab without a row', tabId: 'unknown', reaches: [startup, alpha, beta] },
  { about: 'a tab whose project has no window', tabId: 'closedTab', reaches: [startup, alpha, beta] },
  { about: 'an issue of a project', tabId: '', projectId: 'alpha', reaches: [startup, alpha] },
])('an event about $about reaches the windows it concerns', ({ tabId, projectId, reaches }) => {
  const pushed: unknown[][] = []
  const broadcast = createBroadcastIvraEvent({
    getAllWindows: () => [startup, alpha, beta, closed],
    presentRuns: new Map(),
    webContentsToWindowId: new Map([
      [alpha.id, 'alpha'],
      [beta.id, 'beta'],
      [closed.id, 'closed'],
    ]),
    queryWindowIdForTab: (id) => projectOfTab[id],
    endpoint: { push: (...args) => pushed.push(args) },
  })

  broadcast(tabId, 'ivra.v1.issueRejected', { issueNumber: 5, reason: 'unclear' }, projectId)

  const event = { tabId, type: 'ivra.v1.issueRejected', body: { issueNumber: 5, reason: 'unclear' } }
  expect(pushed).toEqual(reaches.map((window) => [window, 'onIvraEvent', event]))
})
