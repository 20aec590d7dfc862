import { Loader } from '@mantine/core'
import { formatIssueKey } from '@shared/trackers'
import { useBoardStore } from '@ui/project'
import { EmptyState } from '@ui/shell'
import { Zap } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { openIssue } from '../actions/issues'
import { COLUMN_PROGRESS, ProgressCircleIcon } from '../tasks/progress-circle-icon'
import { useAnswer } from '../use-answer'
import styles from './epic.module.css'
import { fetchBlockers, useEpicBlockersStore } from './epic-blockers-store'
import { EpicGraph } from './epic-graph'
import { buildEpicGraph, EPIC_SECTIONS, keyOf, type SubIssue, sectionOf } from './epic-graph-text'

/** Epics in Jira can have hundreds of finished sub-issues, and each one in the graph costs a request for its blockers. */
const MAX_FINISHED_IN_GRAPH = 30

/** The sub-issues of an epic: as a graph of what blocks what, and as a list by progress. */
export default function EpicPanel({ epicNumber }: { epicNumber: number }) {
  const { children, drawn, isAsking } = useSubIssues(epicNumber)
  const tracker = useBoardStore((board) => board.trackerParams)
  const { blockerEdges, loading, fetched } = useEpicBlockersStore()
  useEffect(() => {
    const numbers = drawn.map(({ number }) => number)
    if (tracker && numbers.length > 0 && !isAsking) void fetchBlockers(epicNumber, numbers, tracker)
  }, [epicNumber, drawn, tracker, isAsking])

  if (children.length === 0 && !isAsking) return <EmptyState icon={Zap} title="No sub-issues found" />
  const isLoading = tracker && (children.length === 0 || loading || fetched?.epic !== epicNumber)
  return (
    <div className={styles.epic} tabIndex={-1}>
      <div className={styles.graph}>
        {isLoading ? <Loader size="sm" color="gray" /> : <EpicGraph text={buildEpicGraph(drawn, blockerEdges)} />}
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

/** `drawn` are those in the graph. */
function useSubIssues(epicNumber: number): { children: SubIssue[]; drawn: SubIssue[]; isAsking: boolean } {
  const items = useBoardStore((board) => board.items)
  const doneItems = useBoardStore((board) => board.doneItems)
  const epics = useBoardStore((board) => board.epics)
  const groups = useBoardStore((board) => board.queueGroups)
  const tracker = useBoardStore((board) => board.trackerParams)
  const known = useMemo(
    () =>
      [...items, ...doneItems, ...epics]
        .filter(({ parent_number }) => parent_number === epicNumber)
        .map((item) => ({ ...item, section: sectionOf(item.status, groups) })),
    [items, doneItems, epics, groups, epicNumber],
  )
  // The board knows only some of the finished ones, and with most trackers none after a restart.
  const { value: finished, error } = useAnswer(async () => {
    if (!tracker) return []
    const states = await WindowBridge.tracker.getChildIssueStates({ ...tracker, issueNumber: epicNumber })
    // Those of other projects have the number 0.
    const closed = states.filter(({ number, state }) => number > 0 && state === 'CLOSED')
    return closed.map(({ number, title }): SubIssue => {
      return { number, title, key: formatIssueKey(number, tracker), section: 'done' }
    })
  }, tracker && known.length)
  const lists = useMemo(() => {
    const numbers = new Set(known.map(({ number }) => number))
    const others = (finished ?? []).filter(({ number }) => !numbers.has(number))
    return { children: [...known, ...others], drawn: [...known, ...others.slice(0, MAX_FINISHED_IN_GRAPH)] }
  }, [known, finished])
  return { ...lists, isAsking: !finished && !error }
}
