import { Button } from '@mantine/core'
import { type PermissionPrompt, usePermissionPromptStore } from '@ui/session/conversation'

/** Nothing for a request that can only be allowed once. */
export function AlwaysAllowButton({ prompt: { tabId, toolUseID, rules } }: { prompt: PermissionPrompt }) {
  if (rules?.length === 0) return null
  const { approvePrompt } = usePermissionPromptStore.getState()
  return (
    <Button
      variant="default"
      size="compact-xs"
      title={rules?.join(', ')}
      onClick={() => approvePrompt(tabId, toolUseID, { alwaysAllow: true })}
    >
      Always allow
    </Button>
  )
}
