import type { CommandSegment, SaveTemplateChangesResult } from '@shared/command-templates'
import { errorMessageOf } from '@shared/error-message'
import { useTabs, useViewStore } from '@ui/session/tabs'
import { createStore, withEntry, withoutEntry } from '@ui/shell'

export type TemplateSegment = Extract<CommandSegment, { type: 'template' }>

type CommandText =
  { kind: 'loading' } | { kind: 'failed'; message: string } | { kind: 'loaded'; segments: CommandSegment[] }

/** Templates are identified by their file, because one file can appear under two commands. */
interface EditorState {
  /** The prompt file of the chosen command; empty until the editor is first shown. */
  commandFile: string
  /** The template being edited. Without one, the command itself is selected. */
  selectedFile?: string
  /** The chosen command as it is saved. */
  document: CommandText
  /** The unsaved text of each template that differs from its saved text. */
  changes: ReadonlyMap<string, string>
  isSaveDialogOpen: boolean
  /** The files that the save dialog lists. */
  filesToSave: string[]
}

export const useWorkflowEditor = createStore<EditorState>(() => ({
  commandFile: '',
  document: { kind: 'loading' },
  changes: new Map(),
  isSaveDialogOpen: false,
  filesToSave: [],
}))

/** Shows the command, read afresh. */
export function selectCommand(commandFile: string): void {
  useWorkflowEditor.setState({ selectedFile: undefined })
  void loadDocument(commandFile)
}

export function selectTemplate(commandFile: string, selectedFile: string): void {
  const shown = useWorkflowEditor.getState()
  if (shown.commandFile !== commandFile || shown.document.kind === 'failed') void loadDocument(commandFile)
  useWorkflowEditor.setState({ selectedFile })
}

/** Reads the shown command again, and keeps the selection and the edits. */
export function refreshDocument(): void {
  const { commandFile, document } = useWorkflowEditor.getState()
  if (document.kind !== 'loading') void loadDocument(commandFile)
}

export function editTemplate({ file, content }: TemplateSegment, text: string): void {
  const { changes } = useWorkflowEditor.getState()
  setChanges(text === content ? withoutEntry(changes, file) : withEntry(changes, file, text))
}

export function discardTemplateChanges(): void {
  const { commandFile } = useWorkflowEditor.getState()
  setChanges(new Map())
  if (commandFile) selectCommand(commandFile)
}

export function openSaveDialog(): void {
  useWorkflowEditor.setState(({ changes }) => ({ isSaveDialogOpen: true, filesToSave: [...changes.keys()] }))
}

export function closeSaveDialog(): void {
  useWorkflowEditor.setState({ isSaveDialogOpen: false })
}

/** After a failure, which may also be a rejection, the templates stay changed. */
export async function saveTemplateChanges(): Promise<SaveTemplateChangesResult> {
  const { projectId, directoryPath } = useTabs.getState()
  if (!projectId) return { success: false, error: 'No repository window' }
  const saved = useWorkflowEditor.getState().changes
  if (saved.size === 0) return { success: true }

  const templates = [...saved].map(([file, content]) => ({ file, content }))
  const result = await WindowBridge.ivraDirectory.saveTemplateChanges(directoryPath, templates, projectId)
  if (result.success) markSaved(saved)
  return result
}

/** For when the window leaves its project. */
export function resetWorkflowEditor(): void {
  setChanges(new Map())
  useWorkflowEditor.setState(useWorkflowEditor.getInitialState(), true)
}

async function loadDocument(commandFile: string): Promise<void> {
  const isOtherCommand = () => useWorkflowEditor.getState().commandFile !== commandFile
  if (isOtherCommand()) useWorkflowEditor.setState({ commandFile, document: { kind: 'loading' } })
  const document = await WindowBridge.ivraDirectory
    .getAssembledCommandSegments(commandFile.replace('.md', ''), useTabs.getState().directoryPath)
    .then(
      ({ segments }): CommandText => ({ kind: 'loaded', segments }),
      (error): CommandText => ({ kind: 'failed', message: errorMessageOf(error) }),
    )
  if (!isOtherCommand()) useWorkflowEditor.setState({ document })
}

function markSaved(saved: ReadonlyMap<string, string>): void {
  const { document, changes } = useWorkflowEditor.getState()
  if (document.kind === 'loaded') {
    const segments = document.segments.map((segment) =>
      segment.type === 'template' ? { ...segment, content: saved.get(segment.file) ?? segment.content } : segment,
    )
    useWorkflowEditor.setState({ document: { kind: 'loaded', segments } })
  }
  setChanges(new Map([...changes].filter(([file, text]) => saved.get(file) !== text)))
}

function setChanges(changes: ReadonlyMap<string, string>): void {
  useWorkflowEditor.setState({ changes })
  useViewStore.setState({ workflowDirty: changes.size > 0 })
}
