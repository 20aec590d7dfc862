import { Loader } from '@mantine/core'
import { useBoardStore } from '@ui/project'
import { EmptyState } from '@ui/shell'
import { Zap } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { openIssue } from '../actions/issues'
import { COLUMN_PROGRESS, ProgressCircleIcon } from '../tasks/progress-circle-icon'
import styles from './epic.module.css'
import { fetchBlockers, useEpicBlockersStore } from './epic-blockers-store'
import { EpicGraph } from './epic-graph'
import { buildEpicGraph, EPIC_SECTIONS, keyOf, type SubIssue, sectionOf } from './epic-graph-text'

/** The sub-issues of an epic: as a graph of what blocks what, and as a list by progress. */
export default function EpicPanel({ epicNumber }: { epicNumber: number }) {
  const children = useSubIssues(epicNumber)
  const tracker = useBoardStore((board) => board.trackerParams)
  const { blockerEdges, loading, fetched } = useEpicBlockersStore()
  useEffect(() => {
    const numbers = children.map(({ number }) => number)
    if (tracker && numbers.length > 0) void fetchBlockers(epicNumber, numbers, tracker)
  }, [epicNumber, children, tracker])

  if (children.length === 0) return <EmptyState icon={Zap} title="No sub-issues found" />
  const isLoading = tracker && (loading || fetched?.epic !== epicNumber)
  return (
    <div className={styles.epic} tabIndex={-1}>
      <div className={styles.graph}>
        {isLoading ? <Loader size="sm" color="gray" /> : <EpicGraph text={buildEpicGraph(children, blockerEdges)} />}
      </div>
      {EPIC_SECTIONS.map(({ key, name }) => {
        const issues = children.filter(({ section }) => section === key)
        return (
          issues.length > 0 && (
            <section key={key} className={styles.section} data-section={key} aria-label={name}>
              <header>
                <ProgressCircleIcon size={14} fill={COLUMN_PROGRESS[key]} color="var(--tone)" />
                <h3>{name}</h3>
                <span className="tabular">{issues.length > 9 ? '9+' : issues.length}</span>
              </header>
              {issues.map((issue) => (
                <button key={issue.number} type="button" title={issue.title} onClick={() => openIssue(issue.number)}>
                  <i />
                  <span>{keyOf(issue)}</span> <b>{issue.title}</b>
                </button>
              ))}
            </section>
          )
        )
      })}
    </div>
  )
}

function useSubIssues(epicNumber: number): SubIssue[] {
  const items = useBoardStore((board) => board.items)
  const doneItems = useBoardStore((board) => board.doneItems)
  const epics = useBoardStore((board) => board.epics)
  const groups = useBoardStore((board) => board.queueGroups)
  return useMemo(
    () =>
      [...items, ...doneItems, ...epics]
        .filter(({ parent_number }) => parent_number === epicNumber)
        .map((item) => ({ ...item, section: sectionOf(item.status, groups) })),
    [items, doneItems, epics, groups, epicNumber],
  )
}
