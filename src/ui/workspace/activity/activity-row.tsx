import { Button } from '@mantine/core'
import type { AgentTab } from '@ui/project'
import type { ActivityLogEntry, ActivityType } from '@ui/session/activity'
import { findTab, handleTabClick, selectTab, useTabs } from '@ui/session/tabs'
import { memo } from 'react'
import { closeFinishedTab, closeTab } from '../actions/close-tabs'
import styles from './activity.module.css'
import { ActivityIcon } from './activity-icon'
import { RelativeTime } from './relative-time'

/** Buttons that close a command tab. After that, none of its entries has a button. */
const TAB_ACTIONS: Partial<Record<ActivityType, TabAction>> = {
  agent_completed: { label: 'Close Tab', run: closeTab },
  ready_to_close: { label: 'Complete', run: closeFinishedTab, needsSession: true },
}

interface TabAction {
  label: string
  run(tab: AgentTab): unknown
  needsSession?: boolean
}

export const ActivityRow = memo(function ActivityRow({ entry }: { entry: ActivityLogEntry }) {
  const { type, message, timestamp, tabId } = entry
  const action = TAB_ACTIONS[type]
  const content = (
    <>
      <ActivityIcon kind={type} />
      <span className={styles.message}>{message}</span>
      <RelativeTime time={timestamp} />
    </>
  )
  return (
    <li>
      {tabId ? (
        <button type="button" className={styles.row} onClick={() => handleTabClick({ id: tabId })}>
          {content}
        </button>
      ) : (
        <div className={styles.row}>{content}</div>
      )}
      {tabId && action && <TabActionButton tabId={tabId} {...action} />}
    </li>
  )
})

function TabActionButton({ tabId, label, run, needsSession }: TabAction & { tabId: string }) {
  const canRun = useTabs((state) => {
    const tab = selectTab(tabId)(state)
    return tab?.role === 'admin' && (!needsSession || Boolean(tab.session))
  })
  if (!canRun) return null
  function press() {
    const tab = findTab(tabId)
    if (tab) run(tab)
  }
  return (
    <Button variant="default" size="compact-xs" className={styles.rowAction} onClick={press}>
      {label}
    </Button>
  )
}
