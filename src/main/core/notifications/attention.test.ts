/*
 * Checks the texts of attention notifications, then follows one sequence of notices through a fake
 * shell that records what was shown and put on the badge. The steps build on each other: the
 * focus, the count and the shown notices carry over from one to the next.
 */
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { type AttentionRequest, attentionText, createAttentionNotifications } from './attention'

const permission: AttentionRequest = {
  tabId: 'tab',
  notificationType: 'permission_prompt',
  message: 'Awaiting approval for Bash',
}
const question: AttentionRequest = {
  tabId: 'tab',
  notificationType: 'structured_choice',
  message: 'Agent has a question',
}

// A question's `message` is not used. Its text is shown, here cut from 500 to 200 characters, or a
// fixed sentence when there is none.
it.each([
  [permission, 'Awaiting approval for Bash'],
  [question, 'Awaiting your response'],
  [{ ...question, questionText: 'x'.repeat(500) }, 'x'.repeat(200)],
])('%j reads %j', (request, text) => {
  expect(attentionText(request)).toBe(text)
})

it('notifies unless the user is looking, counts on the badge, and a click leads to the tab', async () => {
  const connection = await openTestDatabase()
  connection.exec("INSERT INTO settings (id) VALUES ('settings')")
  const shown: Parameters<ReturnType<typeof createTestShell>['shell']['showNotification']>[0][] = []
  const badges: string[] = []
  const { shell, endpoint, told } = createTestShell({
    notificationsSupported: () => true,
    showNotification: (notification) => void shown.push(notification),
    setBadge: (text) => void badges.push(text),
  })
  const open = () =>
    shell.createWindow({ width: 1, height: 1, backgroundColor: '', content: { kind: 'html', html: '' } })
  const [window, other] = [open(), open()]
  // Only the first window belongs to the project, so focusing the other one lets notices through.
  const webContentsToWindowId = new Map([[window.id, 'project']])
  const attention = createAttentionNotifications({
    ...{ shell, endpoint, connection, webContentsToWindowId },
    findTab: (id) => (id === 'tab' ? { name: 'Ada', repository_window_id: 'project' } : undefined),
    platform: 'darwin',
  })

  window.focus()
  expect(attention.notify(permission)).toBe(false)
  other.focus()
  // `idle_prompt` has no title, so nothing is shown although the project's window is not focused.
  expect(attention.notify({ ...permission, notificationType: 'idle_prompt' })).toBe(false)
  expect([attention.notify(permission), attention.notify({ ...question, tabId: 'gone' })]).toEqual([true, true])
  attention.reset()
  expect(attention.notify(question)).toBe(true)
  attention.notifyFailure('tab', 'Create PR failed', 'Dark mode')
  // Refused notices are not counted. The reset empties the badge and restarts the count, so 1 and
  // 2 come again.
  expect(badges).toEqual(['1', '2', '', '1', '2'])
  expect(shown.map(({ title, body }) => [title, body])).toEqual([
    ['Permission needed', 'Ada: Awaiting approval for Bash'],
    ['Agent has a question', 'Agent: Awaiting your response'],
    ['Agent has a question', 'Ada: Awaiting your response'],
    ['Create PR failed', 'Ada: Dark mode'],
  ])

  // The tab `gone` has no window, so this click leaves the focus alone.
  shown[1]?.onClick()
  expect(shell.focusedWindow()).toBe(other)
  shown[0]?.onClick()
  expect(shell.focusedWindow()).toBe(window)
  window.destroy()
  // The notice holds the window found when it was shown, which is destroyed by now, so no second
  // push follows.
  shown[2]?.onClick()
  expect(told()).toEqual([[window.id, 'onActivateTab', 'tab']])

  // The setting is read anew for each notice, so the change counts at once.
  connection.exec('UPDATE settings SET desktop_notifications = 0')
  expect(attention.notify(permission)).toBe(false)
})
