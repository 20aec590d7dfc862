import { Button } from '@mantine/core'
import {
  describeGrant,
  describeGrantedAgents,
  type PermissionPrompt,
  usePermissionPromptStore,
} from '@ui/session/conversation'

/** Nothing for a request that can only be allowed once. */
export function AlwaysAllowButton({ prompt }: { prompt: PermissionPrompt }) {
  const { tabId, toolUseID } = prompt
  if (!describeGrant(prompt)) return null
  const { approvePrompt } = usePermissionPromptStore.getState()
  return (
    <Button
      variant="default"
      size="compact-xs"
      title={describeGrantedAgents(prompt)}
      onClick={() => approvePrompt(tabId, toolUseID, { alwaysAllow: true })}
    >
      Always allow
    </Button>
  )
}
