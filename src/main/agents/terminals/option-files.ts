import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OPTION_FILES_VARIABLE, type OptionFiles } from '@shared/terminals'
import type { TerminalCommand } from './terminal-command'

/** The arguments that name the files in this folder. */
export function optionArguments(files: OptionFiles, folder: string): string[] {
  return Object.keys(files).flatMap((option) => [`--${option}`, `${folder}/${option}`])
}

/** Writes the files on this machine, readable by the user only, and gives their folder. Remove it with the agent. */
export function writeOptionFiles(files: OptionFiles, given?: string): string {
  const folder = given ?? mkdtempSync(join(tmpdir(), `ivra-options-${process.pid}-`))
  for (const [option, text] of Object.entries(files)) writeFileSync(join(folder, option), text, { mode: 0o600 })
  return folder
}

/** Writes the files for a terminal on this machine. */
export function withOptionFiles(command: TerminalCommand, files: OptionFiles = {}): TerminalCommand {
  if (Object.keys(files).length === 0) return command
  const temporaryFolder = writeOptionFiles(files, command.temporaryFolder)
  return { ...command, env: { ...command.env, [OPTION_FILES_VARIABLE]: temporaryFolder }, temporaryFolder }
}

/**
 * Names the folder itself in a line that is typed into a shell of this machine. The variable is missing there when the
 * user's profile goes on in tmux, whose shells have the environment of its server.
 */
export function withFolderPath(line: string, { temporaryFolder = '' }: TerminalCommand): string {
  const isPlain = /^[\w./-]+$/.test(temporaryFolder)
  return isPlain ? line.replaceAll(`$${OPTION_FILES_VARIABLE}`, temporaryFolder) : line
}
