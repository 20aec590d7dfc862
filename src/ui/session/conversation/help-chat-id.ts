const PREFIX = 'sdk-chat-'

/** Unique across windows: a second session under the same id would replace the first. */
export function createHelpChatId(): string {
  return `${PREFIX}${crypto.randomUUID()}`
}

/** The chats of help windows have no project, so their events reach every window. */
export function isHelpChat(tabId: string): boolean {
  return tabId.startsWith(PREFIX)
}
