import { Button } from '@mantine/core'
import { RequestText } from '@ui/chat'
import { type PermissionPrompt, usePermissionPromptStore } from '@ui/session/conversation'
import { handleTabClick } from '@ui/session/tabs'
import { memo } from 'react'
import styles from './activity.module.css'
import { ActivityIcon } from './activity-icon'
import { AlwaysAllowButton } from './always-allow-button'

interface PermissionPromptCardProps {
  prompt: PermissionPrompt
  /** Among the pending prompts of its tab, from 1. */
  position: number
  total: number
}

export const PermissionPromptCard = memo(function PermissionPromptCard(props: PermissionPromptCardProps) {
  const { prompt, position, total } = props
  const { tabId, toolUseID } = prompt
  const { approvePrompt, denyPrompt } = usePermissionPromptStore.getState()
  return (
    <li className={styles.card} data-waiting>
      <div className={styles.header}>
        <ActivityIcon kind="permission_prompt" />
        <button type="button" className={styles.title} onClick={() => handleTabClick({ id: tabId })}>
          {prompt.tabName}
        </button>
        {total > 1 && (
          <span className={`${styles.badge} tabular`}>
            {position} of {total}
          </span>
        )}
      </div>
      <div className={styles.summary}>
        <RequestText>{prompt.summary}</RequestText>
      </div>
      {prompt.warning && <strong>{prompt.warning}</strong>}
      <div className={styles.decisions}>
        <Button variant="default" size="compact-xs" onClick={() => denyPrompt(tabId, toolUseID)}>
          Deny
        </Button>
        <AlwaysAllowButton prompt={prompt} />
        <Button size="compact-xs" onClick={() => approvePrompt(tabId, toolUseID)}>
          Allow once
        </Button>
      </div>
    </li>
  )
})
