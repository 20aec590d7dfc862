import type { RunConfiguration } from '@shared/schema/havrindel/v1/run_config_pb'
import type { RunConfigFields } from './run-config-client'

export interface RunConfigDraft {
  /** Missing until it has been saved. */
  configId?: string
  name: string
  commands: CommandDraft[]
}

export interface CommandDraft {
  /** Identifies the row while it is edited. */
  tempId: string
  /** Empty for a row that was added in the dialog. */
  originalId: string
  name: string
  command: string
}

export const emptyCommand = (): CommandDraft => ({ tempId: crypto.randomUUID(), originalId: '', name: '', command: '' })

/** An empty draft when there is no configuration. */
export function draftOf(configuration?: RunConfiguration): RunConfigDraft {
  if (!configuration) return { name: '', commands: [emptyCommand()] }
  return {
    configId: configuration.id,
    name: configuration.name,
    commands: configuration.commands.map(({ id, name, command }) => ({
      ...emptyCommand(),
      originalId: id,
      name,
      command,
    })),
  }
}

/** Converts the draft to the fields that are saved; undefined while the draft is not valid. */
export function fieldsOf(draft: RunConfigDraft): RunConfigFields | undefined {
  const name = draft.name.trim()
  const commands = draft.commands.map((row) => ({
    id: row.originalId,
    name: row.name.trim(),
    command: row.command.trim(),
  }))
  const isValid = name && commands.length > 0 && commands.every((row) => row.name && row.command)
  return isValid ? { name, commands } : undefined
}
