import { findTab } from '@main/projects'
import type { ContentBlock } from '@shared/agent-sessions'
import { type AskedRun, forwardedCommandOf, parseLaunchParams } from '@shared/launch-params'
import { instructionsMarkOf } from '@shared/unattended-prompts'
import { type RunStore, storeRun } from './store-run'

export type InstructionRecords = ReturnType<typeof createInstructionRecords>

/**
 * Stores whether an agent that was given another command has its instructions. The window sends them, and the page, the
 * agent or Ivra itself can end at any time in between; the agent must get them once.
 */
export function createInstructionRecords(needs: RunStore) {
  const commandOf = (tabId: string) => forwardedCommandOf(findTab(needs.connection, tabId)?.launch_params)

  function store(tabId: string, state: AskedRun['state']): Promise<void> {
    const { run } = parseLaunchParams(findTab(needs.connection, tabId)?.launch_params)
    return storeRun(needs, tabId, { id: '', ...run, state })
  }

  return {
    noteSent(tabId: string, message: string | ContentBlock[]): void {
      const command = typeof message === 'string' && commandOf(tabId)
      if (command && message.startsWith(instructionsMarkOf(command.key))) void store(tabId, 'instructed')
    },

    /** Whether the window has to send them to a resumed agent, whose conversation `holds` what it has taken up. */
    async areMissing(tabId: string, holds: (text: string) => Promise<boolean>): Promise<boolean> {
      const command = commandOf(tabId)
      if (!command) return false
      const areHeld = command.isSent && (await holds(instructionsMarkOf(command.key)))
      await store(tabId, areHeld ? 'answered' : 'forwarded')
      return !areHeld
    },
  }
}
