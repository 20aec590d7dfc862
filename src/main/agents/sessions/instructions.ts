import type { DatabaseConnection } from '@main/core/database/connection'
import { findTab, storeLaunchParams } from '@main/projects'
import type { ContentBlock } from '@shared/agent-sessions'
import { type AskedRun, forwardedCommandOf, parseLaunchParams } from '@shared/launch-params'
import { instructionsMarkOf } from '@shared/unattended-prompts'

export type InstructionRecords = ReturnType<typeof createInstructionRecords>

/**
 * Stores whether an agent that was given another command has its instructions. The window sends them, and the page, the
 * agent or Ivra itself can end at any time in between; the agent must get them once.
 */
export function createInstructionRecords(connection: DatabaseConnection) {
  const commandOf = (tabId: string) => forwardedCommandOf(findTab(connection, tabId)?.launch_params)

  function store(tabId: string, state: AskedRun['state']): void {
    const { run } = parseLaunchParams(findTab(connection, tabId)?.launch_params)
    storeLaunchParams(connection, tabId, { run: { id: '', ...run, state } })
  }

  return {
    noteSent(tabId: string, message: string | ContentBlock[]): void {
      const command = typeof message === 'string' && commandOf(tabId)
      if (command && message.startsWith(instructionsMarkOf(command.key))) store(tabId, 'instructed')
    },

    /** Whether the window has to send them to a resumed agent, whose conversation `holds` what it has taken up. */
    async areMissing(tabId: string, holds: (text: string) => Promise<boolean>): Promise<boolean> {
      const command = commandOf(tabId)
      if (!command) return false
      const areHeld = command.isSent && (await holds(instructionsMarkOf(command.key)))
      store(tabId, areHeld ? 'answered' : 'forwarded')
      return !areHeld
    },
  }
}
