/*
 * Shows one session of an issue in place of the usage table and lets the user step through its
 * siblings. The page lives in the usage store: a step writes a new index there, which comes back
 * as props, and the back link clears it.
 */
import { Anchor } from '@mantine/core'
import { IconButton } from '@ui/shell'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { categoryLabel } from '../activity-categories'
import { resetToTable, type SessionPage, useUsageStore } from '../usage-store'
import styles from './session.module.css'
import { SessionCostView } from './session-cost-view'

/** The usage view's page for one session of an issue. */
export function UsageSessionDetail(page: SessionPage) {
  const { issueKey, issueTitle, siblings, currentIndex } = page
  const session = siblings[currentIndex]
  const backLink = useRef<HTMLButtonElement>(null)
  // The table is hidden meanwhile, and keys would have to start at the top of the window.
  useEffect(() => {
    // Read before the focus moves, since focus() changes the active element. On unmount the focus
    // returns there without scrolling the table.
    const opener = document.activeElement
    backLink.current?.focus()
    return () => {
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    }
  }, [])
  // Stands after the hooks, which must run on each render.
  if (!session) return null

  const hasSiblings = siblings.length > 1
  // The filter drops an empty label and the false of a lone session. Index 1 of three siblings
  // reads "session 2 / 3".
  const remarks = [categoryLabel(session.category), hasSiblings && `session ${currentIndex + 1} / ${siblings.length}`]
    .filter(Boolean)
    .join(', ')
  // Beyond either end the lookup gives undefined, which disables the button, so the index stays
  // within the list.
  const stepBy = (step: number) => ({
    disabled: !siblings[currentIndex + step],
    onClick: () => useUsageStore.setState({ sessionPage: { ...page, currentIndex: currentIndex + step } }),
  })
  return (
    <div className={styles.page}>
      <header>
        <h2>
          <Anchor component="button" ref={backLink} onClick={resetToTable}>
            Usage
          </Anchor>
          <span> / </span>
          {issueKey && `${issueKey} `}
          {issueTitle || 'Session'}
          {remarks && <span>{` — (${remarks})`}</span>}
        </h2>
        {hasSiblings && (
          <>
            <IconButton icon={ChevronLeft} label="Previous session" {...stepBy(-1)} />
            <IconButton icon={ChevronRight} label="Next session" {...stepBy(1)} />
          </>
        )}
      </header>
      <p>{session.models.join(', ')}</p>
      <SessionCostView tabId="" sessionId={session.parentSessionId} visible showTail={false} />
    </div>
  )
}
