import type { BoardItem } from '@shared/issues'
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { type AgentTab, hasOwnPr } from '../agent-tab'
import { useFileWritersStore } from '../git/file-writers-store'
import { selectHasWork, useGitStatusStore } from '../git/git-status-store'
import { useSettingsStore } from '../settings-store'
import { useBoardStore } from './board-store'
import { createCardGrouping } from './card-grouping'
import type { BoardCards } from './group-board-cards'
import { computeQueueGroupCounts, type QueueGroup, type QueueGroupKey } from './queue-groups'
import { buildRoleModelLabels, type RoleModelLabels } from './role-model-labels'
import { type ActionInfo, buildActionableStatuses } from './status-actions'

interface BoardColumns extends BoardCards {
  /** Whether a collaboration has changes or a pull request that are not merged yet. */
  hasWipSessions: boolean
  /** The action that cards offer, by status name. */
  actionableStatuses: Map<string, ActionInfo>
  queueGroupCounts: Partial<Record<QueueGroupKey, number>>
  roleModelLabels: RoleModelLabels
}

/** Everything that the views of the board draw. What has not changed stays the same object from call to call. */
export function useBoardColumns(
  items: BoardItem[],
  queueGroups: QueueGroup[],
  tabs: AgentTab[],
  launchingTabIds: ReadonlySet<string>,
): BoardColumns {
  const [groupCards] = useState(createCardGrouping)
  const settings = useSettingsStore(({ global }) => global)
  const workflow = useBoardStore((board) => board.workflow)
  const epics = useBoardStore((board) => board.epics)
  const roleHomeStatuses = useBoardStore((board) => board.roleHomeStatuses)
  const givenUp = useBoardStore((board) => board.givenUp)
  const dispatchLabel = useBoardStore((board) => board.trackerParams?.label)
  const queueGroupCounts = useBoardStore(useShallow(computeQueueGroupCounts))
  const showIdleAgents = settings?.showIdleAgents ?? true
  const wipSessionTabIds = useWipSessions(tabs)

  const cards = groupCards({
    items,
    epics,
    queueGroups,
    tabs,
    launchingTabIds,
    roleHomeStatuses,
    showIdleAgents,
    wipSessionTabIds,
    dispatchLabel,
    givenUp,
  })
  const actionableStatuses = useMemo(() => buildActionableStatuses({ workflow }), [workflow])
  const roleModelLabels = useMemo(() => buildRoleModelLabels(settings), [settings])

  return { ...cards, hasWipSessions: wipSessionTabIds.size > 0, actionableStatuses, queueGroupCounts, roleModelLabels }
}

/** The hosts' names for the state of a merged pull request. GitHub only says that it is closed. */
const FINISHED = new Set(['merged', 'completed', 'closed'])

/** Collaborations without an issue whose agents have written files or made a pull request, until it is merged. */
function useWipSessions(tabs: AgentTab[]): ReadonlySet<string> {
  const writers = useFileWritersStore((state) => state.writers)
  useEffect(() => useFileWritersStore.getState().pruneTo(new Set(tabs.map(({ id }) => id))), [tabs])
  useEffect(() => recordWritesOf(tabs), [tabs])
  return useMemo(() => {
    const sessions = tabs.filter(
      (tab) =>
        isFreeCollaboration(tab) &&
        (hasOwnPr(tab) ? !FINISHED.has(tab.pullRequest?.details?.state ?? '') : writers.has(tab.id)),
    )
    return new Set(sessions.map(({ id }) => id))
  }, [tabs, writers])
}

/** Watches the worktrees of collaborations, also after their agents have ended; returns its stop. */
function recordWritesOf(tabs: AgentTab[]): () => void {
  const watched = tabs.filter((tab) => isFreeCollaboration(tab) && tab.session && !hasOwnPr(tab) && tab.worktreePath)
  const record = () => {
    const git = useGitStatusStore.getState()
    for (const { id, worktreePath } of watched) {
      if (selectHasWork(worktreePath)(git)) useFileWritersStore.getState().recordWrite(id)
    }
  }
  record()
  return useGitStatusStore.subscribe(record)
}

function isFreeCollaboration({ role, command, dispatchedIssueNumber }: AgentTab): boolean {
  return role === 'admin' && command === 'collaborate' && !(Number(dispatchedIssueNumber) > 0)
}
