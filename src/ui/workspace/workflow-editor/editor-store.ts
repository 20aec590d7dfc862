import type { CommandSegment, SaveTemplateChangesResult } from '@shared/command-templates'
import { errorMessageOf } from '@shared/error-message'
import { useTabs, useViewStore } from '@ui/session/tabs'
import { createStore, withEntry, withoutEntry } from '@ui/shell'

export type TemplateSegment = Extract<CommandSegment, { type: 'template' }>

type CommandText =
  { kind: 'loading' } | { kind: 'failed'; message: string } | { kind: 'loaded'; segments: CommandSegment[] }

/** A template's unsaved text. */
interface Change {
  text: string
  /** The saved text with which the edit began. */
  initial: string
  /** The prompt file of the command where it was edited. */
  commandFile: string
}

/** Templates are identified by their file, because one file can appear under two commands. */
interface EditorState {
  /** The prompt file of the chosen command; empty until the editor is first shown. */
  commandFile: string
  /** The template being edited. Without one, the command itself is selected. */
  selectedFile?: string
  /** The chosen command as it is saved. */
  document: CommandText
  /** The templates that the user has changed. */
  changes: ReadonlyMap<string, Change>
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
  const { changes, commandFile } = useWorkflowEditor.getState()
  const initial = changes.get(file)?.initial ?? content
  setChanges(text === initial ? withoutEntry(changes, file) : withEntry(changes, file, { text, initial, commandFile }))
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

  const newer = await findNewerTexts(saved)
  if (newer.size > 0) {
    // The user knows now, so the next attempt replaces them.
    setChanges(
      new Map([...saved].map(([file, change]) => [file, { ...change, initial: newer.get(file) ?? change.initial }])),
    )
    const files = [...newer.keys()].join(', ')
    const error = `${files} changed elsewhere while you edited. "Retry" replaces the newer text with yours.`
    return { success: false, error }
  }

  const templates = [...saved].map(([file, { text }]) => ({ file, content: text }))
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
  const document = await readSegments(commandFile).then(
    (segments): CommandText => ({ kind: 'loaded', segments }),
    (error): CommandText => ({ kind: 'failed', message: errorMessageOf(error) }),
  )
  if (!isOtherCommand()) useWorkflowEditor.setState({ document })
}

async function readSegments(commandFile: string): Promise<CommandSegment[]> {
  const { directoryPath } = useTabs.getState()
  const command = commandFile.replace('.md', '')
  return (await WindowBridge.ivraDirectory.getAssembledCommandSegments(command, directoryPath)).segments
}

/** The saved texts, by file, that are no longer those with which the user's edits began. */
async function findNewerTexts(changes: ReadonlyMap<string, Change>): Promise<Map<string, string>> {
  const commandFiles = new Set([...changes.values()].map(({ commandFile }) => commandFile))
  const segments = (await Promise.all([...commandFiles].map(readSegments))).flat()
  const newer = new Map<string, string>()
  for (const segment of segments) {
    const change = segment.type === 'template' && changes.get(segment.file)
    if (!change || [change.initial, change.text].some((text) => text.trim() === segment.content.trim())) continue
    newer.set(segment.file, segment.content)
  }
  return newer
}

function markSaved(saved: ReadonlyMap<string, Change>): void {
  const { document, changes } = useWorkflowEditor.getState()
  if (document.kind === 'loaded') {
    const segments = document.segments.map((segment) =>
      segment.type === 'template' ? { ...segment, content: saved.get(segment.file)?.text ?? segment.content } : segment,
    )
    useWorkflowEditor.setState({ document: { kind: 'loaded', segments } })
  }
  setChanges(new Map([...changes].filter(([file, change]) => saved.get(file) !== change)))
}

function setChanges(changes: ReadonlyMap<string, Change>): void {
  useWorkflowEditor.setState({ changes })
  useViewStore.setState({ workflowDirty: changes.size > 0 })
}
