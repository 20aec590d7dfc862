import type { AgentTab } from '@ui/project'
import { type PreviewView, useTabArtifacts, useTabView, useTabViewStore } from '@ui/session/conversation'
import { IconButton } from '@ui/shell'
import { ChartColumn, FileText, GitPullRequest, Zap } from 'lucide-react'
import { useEpicOfTab } from '../epic/epic-of-tab'
import { useHasChanges } from '../preview/use-has-changes'

/** The buttons that choose the view of the preview panel. */
export function PreviewButtons({ tab }: { tab: AgentTab }) {
  const { effectiveView } = useTabView(tab.id)
  const { hasArtifacts } = useTabArtifacts(tab.id)
  const hasChanges = useHasChanges(tab)
  const hasEpic = Boolean(useEpicOfTab(tab))
  const showing = (view: PreviewView, ...alsoPressedFor: PreviewView[]) => ({
    size: 'md' as const,
    'aria-pressed': [view, ...alsoPressedFor].some((one) => one === effectiveView),
    onClick: () => useTabViewStore.getState().setUserView(tab.id, view),
  })
  return (
    <>
      <IconButton
        icon={GitPullRequest}
        label="Pull Request / Changes"
        disabled={!tab.pullRequest && !hasChanges && !tab.prViewShown}
        {...showing(tab.pullRequest ? 'pr' : 'changes', 'pr', 'changes')}
      />
      <IconButton icon={FileText} label="Documents" disabled={!hasArtifacts} {...showing('artifact')} />
      <IconButton icon={ChartColumn} label="Usage" {...showing('cost')} />
      {hasEpic && <IconButton icon={Zap} label="View epic" {...showing('epic')} />}
    </>
  )
}
