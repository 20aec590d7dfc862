import type { AgentTab } from '@ui/project'
import { sendToTerminalAgent, stopTerminalAgent, useTerminalAgentStatus } from '@ui/session/terminals'
import { Banner } from '@ui/shell'
import { memo, useMemo } from 'react'
import { ChatView, type ChatViewProps } from '../chat-view'
import { useTabChat } from '../tab/use-tab-chat'
import { WhileShown } from '../tab/while-shown'
import styles from './terminal.module.css'
import { TerminalPane } from './terminal-pane'

const SCREEN_NOTICES: Record<string, string | undefined> = {
  'slow-start': 'Claude Code has not started yet. If it asks something below, click there and answer.',
  waiting: 'Claude Code is asking in its own screen. Click below and answer.',
}

/** The chat of a Claude Code in a hidden terminal. The terminal appears while it shows a dialog, or nobody could answer. */
export function HeadlessPtyChat({ tab, isActive }: { tab: AgentTab; isActive: boolean }) {
  const notice = SCREEN_NOTICES[useTerminalAgentStatus(tab.id) ?? '']
  return (
    <div className={styles.frame}>
      <WhileShown isShown={isActive}>
        <Chat tabId={tab.id} />
      </WhileShown>
      <div className={styles.dock} hidden={!notice}>
        {notice && (
          <Banner tone="warning" flush>
            {notice}
          </Banner>
        )}
        {/* It never takes the focus: an Enter that was meant for the composer must not allow a tool. */}
        <TerminalPane tabId={tab.id} isVisible={isActive && Boolean(notice)} active={false} />
      </div>
    </div>
  )
}

const Chat = memo(function Chat({ tabId }: { tabId: string }) {
  const chat = useHeadlessPtyChat(tabId)
  return chat && <ChatView {...chat} isActive />
})

/** The tab's chat, with messages and Stop typed into the terminal, and without what only the SDK offers. */
function useHeadlessPtyChat(tabId: string): ChatViewProps | undefined {
  const tabChat = useTabChat(tabId)
  const status = useTerminalAgentStatus(tabId)
  const actions = useMemo<Pick<ChatViewProps, 'onSend' | 'onStop'>>(
    () => ({
      onSend: (text, attachments) => sendToTerminalAgent(tabId, text, attachments),
      onStop: () => stopTerminalAgent(tabId),
    }),
    [tabId],
  )
  if (!tabChat) return undefined
  const { onContinue, onTogglePlanMode, slashCommands, ...chat } = tabChat
  return {
    ...chat,
    ...actions,
    onStopTask: undefined,
    isLoading: chat.isLoading || status === 'busy' || status === 'waiting',
  }
}
