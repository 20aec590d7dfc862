import { parseStatusUpdate } from '@shared/tab-status'
import { type AgentTab, useSettingsStore } from '@ui/project'
import { useConversation } from '@ui/session/conversation'
import { selectTab, useTabs } from '@ui/session/tabs'
import { Banner } from '@ui/shell'
import { type ComponentType, memo } from 'react'
import { Centered, ChatArea, ChatView, endsWithFailure } from '../chat-view'
import { HeadlessPtyChat } from '../terminal/headless-pty-chat'
import { TerminalTab } from '../terminal/terminal-tab'
import { routeTab, type TabRoute } from './route-tab'
import { useTabChat } from './use-tab-chat'
import { WhileShown } from './while-shown'

interface TabViewProps {
  tab: AgentTab
  /** The tab is the one on screen. */
  isActive: boolean
}

const TAB_VIEWS: Record<TabRoute, ComponentType<TabViewProps>> = {
  name: ({ tab }) => <Centered>{tab.name}</Centered>,
  claude: ({ tab, isActive }) => (
    <WhileShown isShown={isActive}>
      <ClaudeChat tabId={tab.id} />
    </WhileShown>
  ),
  opencode: ({ tab, isActive }) => (
    <WhileShown isShown={isActive}>
      <OpenCodeChat tabId={tab.id} />
    </WhileShown>
  ),
  'headless-terminal': HeadlessPtyChat,
  terminal: TerminalTab,
  codex: () => <Centered>Codex is disabled in this build</Centered>,
}

/** The content of one tab. Keep it mounted while the tab exists, so that drafts and terminals survive. */
export const TabContent = memo(function TabContent({ tabId }: { tabId: string }) {
  const tab = useTabs(selectTab(tabId))
  const isActive = useTabs(({ activeTabId, activeSubtabId }) => activeTabId === tabId && !activeSubtabId)
  const route = useSettingsStore(({ global }) => tab && routeTab(tab, global))
  if (!tab || !route) return null

  const View = TAB_VIEWS[route]
  return (
    <ChatArea>
      {tab.isCompleted && tab.role === 'admin' && <CompletionBanner tab={tab} />}
      <View tab={tab} isActive={isActive} />
    </ChatArea>
  )
})

function CompletionBanner({ tab }: { tab: AgentTab }) {
  const hasFailed = useConversation(tab.id, ({ messages }) => endsWithFailure(messages))
  return hasFailed ? (
    <Banner tone="warning" flush title={`${tab.name} did not complete`} />
  ) : (
    <Banner tone="success" flush title={`${tab.name} complete`}>
      {parseStatusUpdate(tab.lastStatusUpdate)?.message || 'Task finished.'}
    </Banner>
  )
}

/** Takes the id and not the tab: changed props would draw it even while it is hidden. */
const ClaudeChat = memo(function ClaudeChat({ tabId }: { tabId: string }) {
  const chat = useTabChat(tabId)
  return chat && <ChatView {...chat} isActive />
})

/** The same chat, without plan mode, which OpenCode sets by its own configuration. */
const OpenCodeChat = memo(function OpenCodeChat({ tabId }: { tabId: string }) {
  const chat = useTabChat(tabId)
  return chat && <ChatView {...chat} modelName={chat.modelName ?? 'Assistant'} onTogglePlanMode={undefined} isActive />
})
