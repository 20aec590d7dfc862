import { useWindowEvent } from '@mantine/hooks'
import { useHighlighter } from '@ui/chat'
import { type DiffLine, useGitStatusStore } from '@ui/project'
import { type ChatToolCall, useConversation } from '@ui/session/conversation'
import { openInIde } from '@ui/settings'
import { EmptyState } from '@ui/shell'
import { FileCheck } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useAnswer } from '../../use-answer'
import { countOf } from './change-counts'
import styles from './changes.module.css'
import { DiffScreen, Failure, Loading, NoLines } from './diff-screen'
import { DiffView } from './diff-view'
import { FileList } from './file-list'
import { toUncommittedFile, type UncommittedFile } from './uncommitted-file'

interface Props {
  tabId: string
  worktreePath: string
  openPath: string | null
  onOpen(path: string | null): void
  /** The file that the agent edited last. */
  pulse?: { file: string; seq: number }
}

/** The uncommitted files of a worktree, and the diff of each. */
export function UnsavedChangesView({ tabId, worktreePath, openPath, onOpen, pulse }: Props) {
  const status = useGitStatusStore(({ statuses }) => statuses.get(worktreePath))
  // A file can change again without its git status changing, in the user's editor or by the agent's commands.
  const [focusCount, setFocusCount] = useState(0)
  useWindowEvent('focus', () => setFocusCount((count) => count + 1))
  const revision = `${status?.lastChecked} ${focusCount} ${useAgentProgress(tabId)}`

  const { value: stats } = useAnswer(async () => {
    await useGitStatusStore.getState().fetchDiffStats(worktreePath)
    return useGitStatusStore.getState().diffStats.get(worktreePath)
  }, `${revision} ${openPath}`)
  const files = useMemo(() => status?.files.map((file) => toUncommittedFile(file, stats)) ?? [], [status, stats])
  // Loaded with the list, so that the first diff appears in colour.
  useHighlighter()

  function edit(path: string) {
    openInIde(`${worktreePath}/${path}`).catch((error) =>
      console.error('[PrDetailsPanel] Failed to open file in IDE:', error),
    )
  }

  if (files.length === 0 && !openPath) return <EmptyState icon={FileCheck} title="No uncommitted changes" />
  const listed = files.find(({ path }) => path === openPath)
  const file = listed ?? (openPath ? { path: openPath, letter: '', canOpen: false } : undefined)
  return (
    <div className={styles.changes}>
      <FileList files={files} isCovered={Boolean(file)} pulse={pulse} onOpen={onOpen} onEdit={edit}>
        {status && status.unlisted > 0 && <footer>and {countOf(status.unlisted, 'more file')}</footer>}
      </FileList>
      {file && (
        <DiffScreen file={file} files={files} crumb="Unsaved Changes" onOpen={onOpen}>
          {listed?.canOpen ? (
            <GitDiffPanel key={listed.gitPath} worktreePath={worktreePath} file={listed} revision={revision} />
          ) : (
            <EmptyState icon={FileCheck} title={listed ? 'File deleted' : 'No uncommitted changes in this file'} />
          )}
        </DiffScreen>
      )}
    </div>
  )
}

/** Changes when a tool call of the agent has ended, and at the end of its turn. */
const useAgentProgress = (tabId: string) =>
  useConversation(tabId, ({ messages, isTurnRunning }) => {
    const isEnded = ({ status, result }: ChatToolCall) => status !== 'in-progress' || result !== undefined
    const ended = messages.reduce((count, { toolCalls }) => count + (toolCalls?.filter(isEnded).length ?? 0), 0)
    return `${ended} ${isTurnRunning}`
  })

interface DiffProps {
  worktreePath: string
  file: UncommittedFile
  revision: string
}

function GitDiffPanel({ worktreePath, file, revision }: DiffProps) {
  const cached = useGitStatusStore(({ diffs }) => diffs.get(worktreePath)?.get(file.gitPath))
  const { error } = useAnswer(
    () => useGitStatusStore.getState().fetchFileDiff(worktreePath, file.gitPath, file.size === 'new'),
    revision,
  )
  // The store drops its diffs at each change of the status; the reader keeps their place until the new one is there.
  const [lines, setLines] = useState<DiffLine[]>()
  if (cached && cached !== lines) setLines(cached)
  // A new file comes as its whole content, whatever that is.
  const isBinary = useMemo(() => lines?.some(({ content }) => content.includes('\0')), [lines])

  if (error) return <Failure title="Failed to load diff">{error}</Failure>
  if (!lines) return <Loading>Loading diff…</Loading>
  if (isBinary) return <NoLines file={{ ...file, size: 'binary' }} />
  return lines.length === 0 ? <NoLines file={file} /> : <DiffView lines={lines} filePath={file.path} />
}
