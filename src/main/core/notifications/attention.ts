import type { DatabaseConnection } from '@main/core/database/connection'
import { readSettings } from '@main/core/settings/settings-service'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DesktopShell, ShellWindow } from '@main/desktop/shell'
import type { AttentionType } from '@shared/tab-event-bodies'

export interface AttentionRequest {
  tabId: string
  notificationType: AttentionType
  message: string
  questionText?: string
}

interface AttentionNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  connection: DatabaseConnection
  findTab(tabId: string): { name: string; repository_window_id: string } | undefined
  /** The project of each page, by the page's id. */
  webContentsToWindowId: Map<number, string>
  platform: string
}

const MAX_TEXT_LENGTH = 200

/** The titles of the notifications. An agent that has merely finished causes none. */
const TITLES: Record<AttentionType, string | undefined> = {
  permission_prompt: 'Permission needed',
  structured_choice: 'Agent has a question',
  idle_prompt: undefined,
}

/** Tells the user about agents that wait and work that has failed, unless the project's window is the one in use. */
export function createAttentionNotifications(needs: AttentionNeeds) {
  const { shell, endpoint, connection, platform } = needs
  let pendingAttentionCount = 0

  const isEnabled = () => !connection.isOpen() || readSettings(connection).desktopNotifications

  function windowOf(projectId: string | undefined): ShellWindow | undefined {
    return shell.windows().find(({ id }) => projectId && needs.webContentsToWindowId.get(id) === projectId)
  }

  function setBadge(text: string): void {
    if (platform === 'darwin') shell.setBadge(text)
  }

  function show(tabId: string, textFor: (tabName: string) => { title: string; body: string }): boolean {
    if (!shell.notificationsSupported() || !isEnabled()) return false
    const tab = connection.isOpen() ? needs.findTab(tabId) : undefined
    const window = windowOf(tab?.repository_window_id)
    if (window && window === shell.focusedWindow()) return false

    shell.showNotification({
      ...textFor(tab?.name || 'Agent'),
      onClick() {
        if (!window || window.destroyed) return
        window.focus()
        endpoint.push(window, 'onActivateTab', tabId)
      },
    })
    setBadge(String(++pendingAttentionCount))
    if (platform === 'win32') window?.flashFrame()
    return true
  }

  return {
    /** Whether a notification was shown. */
    notify(request: AttentionRequest): boolean {
      const title = TITLES[request.notificationType]
      const text = attentionText(request)
      return title !== undefined && show(request.tabId, (name) => ({ title, body: `${name}: ${text}` }))
    },
    /** `subject` is what the user called the work. A lock screen may show it, so it is not the output of a program. */
    notifyFailure(tabId: string, title: string, subject: string): void {
      show(tabId, (name) => ({ title, body: `${name}: ${subject.slice(0, MAX_TEXT_LENGTH)}` }))
    },
    /** The user has come back to the application. */
    reset(): void {
      pendingAttentionCount = 0
      setBadge('')
    },
  }
}

export function attentionText({ notificationType, message, questionText }: AttentionRequest): string {
  if (notificationType !== 'structured_choice') return message
  return questionText?.slice(0, MAX_TEXT_LENGTH) || 'Awaiting your response'
}
