import { Button } from '@mantine/core'
import type { ActivityLogEntry, ActivityType } from '@ui/session/activity'
import { dismissCompletedTab, endSession } from '@ui/session/launch'
import { handleTabClick, selectTab, useTabs } from '@ui/session/tabs'
import { memo } from 'react'
import styles from './activity.module.css'
import { ActivityIcon } from './activity-icon'
import { RelativeTime } from './relative-time'

/** Buttons that close a command tab. After that, none of its entries has a button. */
const TAB_ACTIONS: Partial<Record<ActivityType, TabAction>> = {
  agent_completed: { label: 'Close Tab', run: dismissCompletedTab },
  ready_to_close: { label: 'Complete', run: endSession, needsSession: true },
}

interface TabAction {
  label: string
  run(tabId: string): void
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
  return (
    <Button variant="default" size="compact-xs" className={styles.rowAction} onClick={() => run(tabId)}>
      {label}
    </Button>
  )
}
