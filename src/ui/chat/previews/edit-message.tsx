/*
 * Draws the card for a completed file change, with buttons that lead to the diff and to an IDE. A
 * call with text content is drawn as a write, straight from that content; any other is drawn as an
 * edit, whose surroundings come from the quoted result or, failing that, from reading the file.
 * Both bodies cut their lines to the preview size and take their highlight from the animation
 * hooks, which play when the call was seen to complete. Line arrays are memoized on the way, since
 * the highlighting further down depends on their identity.
 */
import { pathInWorktree, relativeToWorktree, resolveInWorktree } from '@shared/worktree-paths'
import { type ChatToolCall, useTabViewStore } from '@ui/session/conversation'
import { findDefaultIdeConfig, IdeIcon, openInIde, useIdeConfigs } from '@ui/settings'
import { IconButton } from '@ui/shell'
import { FileDiff, FilePen, FilePlus } from 'lucide-react'
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { planEditHighlight, planWriteAnimation, useAnimationFrame, useIsLatestEdit } from './edit-animation'
import {
  EDIT_PREVIEW_LINES,
  type Excerpt,
  excerptAroundText,
  findClosestLineRun,
  linesOf,
  linesWithoutFinalBreak,
  parseCatNExcerpt,
} from './excerpt'
import { FilePreview, NumberedLines } from './file-preview'
import styles from './file-preview.module.css'

interface Props {
  tabId: string
  worktreePath?: string
  call: ChatToolCall
  /**
   * False removes the diff button and the diff links, wherever the file lies.
   */
  showGitControls?: boolean
}

/** A few lines around what an Edit or Write call changed. Shows nothing unless the call has completed. */
export function EditMessage({ tabId, worktreePath = '', call, showGitControls = true }: Props) {
  // Must run before the early return below: the hook has to see the call in progress to notice
  // later that it completed.
  const animates = useIsLatestEdit(call)
  const ide = findDefaultIdeConfig(useIdeConfigs())
  if (call.status !== 'completed') return null

  const { file_path, filePath, content } = call.input
  // Agents name this field in either of two ways. An empty or non-text value falls through to the
  // other, and in the end to an empty path.
  const givenPath = textOf(file_path) || textOf(filePath)
  const path = givenPath && resolveInWorktree(givenPath, worktreePath)
  const relativePath = relativeToWorktree(givenPath, worktreePath)
  // Empty content also counts as a write, hence the check of the type and not of the value.
  const isWrite = typeof content === 'string'
  // A file outside the worktree, such as the agent's plan, has no diff.
  const hasDiff = showGitControls && pathInWorktree(givenPath, worktreePath) !== undefined

  // Reads the store at the moment of the click, so the card does not follow its changes.
  function showDiff() {
    const { requestDiffFile, setUserView } = useTabViewStore.getState()
    requestDiffFile(tabId, relativePath)
    setUserView(tabId, 'changes')
  }
  // Gives false when there is no diff, which React draws as nothing.
  const diffLink = (text: string) =>
    hasDiff && (
      <button type="button" className={styles.footer} onClick={showDiff}>
        {text}
      </button>
    )
  const buttons = (
    <>
      {hasDiff && <IconButton icon={FileDiff} label="View full diff" onClick={showDiff} />}
      {ide && path && (
        <IconButton icon={<IdeIcon ide={ide} />} label={`Open in ${ide.name}`} onClick={() => openFile(path)} />
      )}
    </>
  )
  const body = { path, animates, diffLink }
  return (
    <FilePreview icon={isWrite ? FilePlus : FilePen} path={givenPath} label={relativePath} buttons={buttons}>
      {isWrite ? <WrittenLines {...body} content={content} /> : <EditedLines {...body} call={call} />}
    </FilePreview>
  )
}

interface BodyProps {
  /**
   * Already resolved against the worktree, or empty when the call names no file.
   */
  path: string
  animates: boolean
  diffLink(text: string): ReactNode
}

function WrittenLines({ path, animates, diffLink, content }: BodyProps & { content: string }) {
  const all = useMemo(() => linesOf(content), [content])
  // Counts without the empty piece after a final line break, so no frame is spent on revealing it.
  const steps = useMemo(
    () => (animates ? planWriteAnimation(linesWithoutFinalBreak(content).length) : undefined),
    [animates, content],
  )
  const revealed = useAnimationFrame(steps)
  const end = revealed ?? EDIT_PREVIEW_LINES
  const start = Math.max(0, end - EDIT_PREVIEW_LINES)
  // Keeps the slice the same array until the window moves, so the rows are not highlighted again
  // on an unrelated render.
  const lines = useMemo(() => all.slice(start, end), [all, start, end])
  if (all.length === 0) return null
  return (
    <>
      <NumberedLines
        path={path}
        startLine={start + 1}
        lines={lines}
        reservedRows={Math.min(EDIT_PREVIEW_LINES, all.length)}
        inserted={revealed === undefined ? undefined : { start: lines.length - 1, end: lines.length }}
        stage="hold"
      />
      {all.length > EDIT_PREVIEW_LINES && diffLink(moreLines(all.length))}
    </>
  )
}

function EditedLines({ path, animates, diffLink, call }: BodyProps & { call: ChatToolCall }) {
  const { old_string, new_string, replace_all } = call.input
  const newLines = linesOf(textOf(new_string))
  const excerpt = useEditExcerpt(call, path)
  // A quoted result can be longer than the preview. Cutting from the front keeps the indexes of
  // the inserted run valid for the shorter list.
  const lines = useMemo(() => excerpt?.lines.slice(0, EDIT_PREVIEW_LINES), [excerpt])
  const inserted = excerpt ? findClosestLineRun(excerpt.lines, newLines) : undefined

  // Turns true once the new text has been located, so the highlight does not run out while the
  // file is still being read.
  const flashes = animates && inserted !== undefined
  // Both sides must be one line. An insertion has an empty old text, which counts as no lines, and
  // gets the shorter hold.
  const isSingleLine = newLines.length === 1 && linesOf(textOf(old_string)).length === 1
  const stage = useAnimationFrame(
    useMemo(() => (flashes ? planEditHighlight(isSingleLine) : undefined), [flashes, isSingleLine]),
  )

  // Still reading, so nothing is shown yet; the link below is for an excerpt that was looked for
  // and not found.
  if (excerpt === undefined) return null
  if (!excerpt || !lines) return diffLink('View full diff →')
  return (
    <>
      <NumberedLines path={path} startLine={excerpt.startLine} lines={lines} inserted={inserted} stage={stage} />
      {replace_all === true
        ? diffLink('Multiple regions modified · click to view full diff')
        : excerpt.lines.length > EDIT_PREVIEW_LINES && diffLink(moreLines(excerpt.lines.length))}
    </>
  )
}

/** From the call's result, else from the file. Undefined while the file is read, null when there is none. */
function useEditExcerpt({ id, input, result }: ChatToolCall, path: string): Excerpt | null | undefined {
  const quoted = useMemo(() => parseCatNExcerpt(result), [result])
  const newText = textOf(input.new_string)
  const [read, setRead] = useState<{ source: string; excerpt: Excerpt | null }>()
  // Tells which question a stored answer belongs to. When the call, path or new text changes, the
  // old excerpt no longer matches and is passed over.
  const source = `${id}\0${path}\0${newText}`
  // A quoted excerpt wins. Without a path or new text there is nothing to look for, which is null
  // at once; undefined is left for a read that has not answered yet.
  const known = quoted ?? (!path || !newText ? null : read?.source === source ? read.excerpt : undefined)

  // Read only once: the file moves on, and the effect runs again whenever a hidden chat is shown.
  const mustRead = known === undefined
  useEffect(() => {
    if (!mustRead) return
    // Cleared on cleanup, so a late answer for an earlier source cannot replace the current one.
    let isCurrent = true
    // A failed read counts as an empty file. The new text is not found in it, so the result is
    // null and not an endless wait.
    void WindowBridge.readFile(path)
      .catch(() => '')
      .then((text) => {
        if (isCurrent) setRead({ source, excerpt: excerptAroundText(text, newText, EDIT_PREVIEW_LINES) ?? null })
      })
    return () => {
      isCurrent = false
    }
  }, [mustRead, source, path, newText])
  return known
}

function openFile(path: string) {
  openInIde(path).catch((error) => console.error('[EditMessage] Failed to open file in IDE:', error))
}

const moreLines = (total: number) => `+${total - EDIT_PREVIEW_LINES} more lines · click to view full diff`
/**
 * The input of a call is untyped, so anything but text is treated as empty.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
