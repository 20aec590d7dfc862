import { TerminalPane } from '@ui/chat'
import { findSubtab, useTabs } from '@ui/session/tabs'

/** The terminal of a sub-tab. Once its program has ended it can still be read. */
export function SubtabPane({ subtabId, isActive }: { subtabId: string; isActive: boolean }) {
  const hasSession = useTabs(({ subtabSessions }) => subtabSessions.has(subtabId))
  const isDimmed = !hasSession && findSubtab(subtabId)?.subtab.isRunConfig
  return (
    <TerminalPane tabId={subtabId} isVisible={isActive} active={isActive} readOnly={!hasSession} isDimmed={isDimmed} />
  )
}
