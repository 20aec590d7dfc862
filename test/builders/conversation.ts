import type { AgentTab } from '@ui/project'
import { type ChatMessage, followConversations, getConversation } from '@ui/session/conversation'
import { useTabs } from '@ui/session/tabs'
import { onTestFinished } from 'vitest'
import { mainProcess } from './page-main-process'

/** Lets the page follow the sessions of these tabs until the test ends. */
export function followTabs(...tabs: AgentTab[]): void {
  mainProcess.sent.length = 0
  useTabs.setState({ ...useTabs.getInitialState(), tabs, loading: false })
  onTestFinished(followConversations())
}

/** A chat as one line per message, such as "assistant: Read (completed)". */
export function chatLines(tabId: string): string[] {
  return getConversation(tabId).messages.map(toLine)
}

/** The arguments of the page's calls of one bridge member. */
export function sentTo(member: string): unknown[][] {
  return mainProcess.sent.flatMap(([name, ...args]) => (name === member ? [args] : []))
}

function toLine(message: ChatMessage): string {
  const { role, content, contentBlocks = [], toolCalls = [], parentToolUseId, isStreaming, wasStopped } = message
  const parts = [
    content,
    ...contentBlocks.flatMap(({ type }) => (type === 'thinking' || type === 'image' ? `<${type}>` : [])),
    ...toolCalls.map(({ name, status }) => `${name} (${status})`),
    isStreaming && '(streaming)',
    wasStopped && '(stopped)',
  ]
  return `${parentToolUseId ? 'sub-agent' : role}: ${parts.filter(Boolean).join(' ')}`
}
