import type { AgentTab } from '@ui/project'
import {
  handleRequestDeleteSubtab,
  handleStartSubtabRename,
  handleSubtabClick,
  moveSubtab,
  useTabs,
} from '@ui/session/tabs'
import { Play, SquareTerminal } from 'lucide-react'
import { Row } from './row'

interface Props {
  subtab: AgentTab['subtabs'][number]
  parentTab: AgentTab
  /** Of a run configuration that is running. */
  iconColor?: string
}

export function SubtabRow({ subtab, parentTab, iconColor = 'var(--ivra-success)' }: Props) {
  const { id, name, isRunConfig } = subtab
  const isActive = useTabs((state) => state.activeSubtabId === id)
  const hasSession = useTabs((state) => state.subtabSessions.has(id))
  const runMark = hasSession ? <Play size={12} color={iconColor} fill={iconColor} /> : <Play size={12} />
  const close = () => handleRequestDeleteSubtab(subtab, { confirm: !hasSession })
  const rename = () => handleStartSubtabRename(subtab)
  return (
    <Row
      data-subtab
      data-nav-key={`subtab:${id}`}
      mark={isRunConfig ? runMark : <SquareTerminal size={13} />}
      title={name}
      actions={[{ kind: 'dismiss-tab', label: `Close ${name}`, variant: 'destructive', run: close }]}
      isActive={isActive}
      onOpen={() => void handleSubtabClick(subtab, parentTab)}
      onRenameByMouse={rename}
      onRenameByKey={rename}
      onMove={(step) => moveSubtab(id, step)}
    />
  )
}
