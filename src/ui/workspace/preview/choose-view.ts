import type { PreviewView } from '@ui/session/conversation'

interface Available {
  hasArtifacts: boolean
  /** The tab has a pull request whose details have arrived. */
  hasDetails: boolean
  hasChanges: boolean
  hasEpic: boolean
}

/** The user's choice when it can be shown; otherwise an artifact, the pull request or the changes, in this order. */
export function choosePreviewView(userView: PreviewView | null, available: Available): PreviewView | null {
  const { hasArtifacts, hasDetails, hasChanges, hasEpic } = available
  const canShow = {
    cost: true,
    epic: hasEpic,
    artifact: hasArtifacts,
    pr: hasDetails,
    changes: hasDetails || hasChanges,
  }
  return ([userView, 'artifact', 'pr', 'changes'] as const).find((view) => view && canShow[view]) ?? null
}
