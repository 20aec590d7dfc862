import type { CommandSegment, SaveTemplateChangesResult, TemplateChange } from '../../command-templates'
import { request, subscription } from '../member'

export type OpenInIdeResult =
  { ok: true } | { ok: false; error: 'no_ide_configured' } | { ok: false; error: 'cli_not_found'; cliName: string }

/** Ivra's own files in a project, which an earlier run has left uncommitted or unpushed. */
export interface UnfinishedSetup {
  isCommitted: boolean
  /** Does what is left. */
  command: string
}

export const fileMembers = {
  /** Null when the user cancels. */
  selectDirectory: request<[], string | null>(),
  /** Whether a project window was opened. */
  browseAndAddProject: request<[], boolean>(),
  openInIde: request<[path: string, ideConfigurationId?: string], OpenInIdeResult>(),

  fileExists: request<[path: string], boolean>(),
  readFile: request<[path: string], string>(),
  /** Saves a file in the user's downloads folder and returns its path. A browser download would show the browser's UI. */
  saveDownload: request<[fileName: string, content: Uint8Array], string>(),
  'fs.exists': request<[path: string], boolean>(),
  /** The files that git knows or would add, and their folders. */
  'fs.listFiles': request<[directory: string], string[]>(),

  'ivraDirectory.getAssembledCommandSegments': request<
    [commandName: string, directoryPath: string],
    { commandName: string; segments: CommandSegment[] }
  >(),
  /** Someone has edited the project's workflow files. */
  'ivraDirectory.onWorkflowChange': subscription<[]>(),
  /** Undefined when there is none, or when it was told before. */
  'ivraDirectory.takeUnfinishedSetup': request<[directoryPath: string], UnfinishedSetup | undefined>(),
  /** Ends the use of the last known workflow of a project that has no workflow file, so that it can be set up afresh. */
  'ivraDirectory.forgetWorkflow': request<[directoryPath: string], void>(),
  'ivraDirectory.saveTemplateChanges': request<
    [directoryPath: string, templates: TemplateChange[], repositoryWindowId: string],
    SaveTemplateChangesResult
  >(),
}
