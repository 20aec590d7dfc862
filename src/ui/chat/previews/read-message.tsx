/*
 * Shows what a Read call returned as a file card, with the line numbers taken from the result
 * itself. The file is not read again, so the card keeps showing what the agent saw.
 */
import { relativeToWorktree } from '@shared/worktree-paths'
import type { ChatToolCall } from '@ui/session/conversation'
import { FileText } from 'lucide-react'
import { useMemo } from 'react'
import { parseReadExcerpt } from './excerpt'
import { FilePreview, NumberedLines } from './file-preview'

/** The lines that a Read call returned. */
export function ReadMessage({ worktreePath = '', call }: { worktreePath?: string; call: ChatToolCall }) {
  const excerpt = useMemo(() => parseReadExcerpt(call.result), [call.result])
  // Covers a call without a result as well as a result without numbered lines, such as an error
  // text.
  if (!excerpt) return null
  const path = String(call.input.file_path ?? call.input.filePath ?? '')
  return (
    <FilePreview icon={FileText} path={path} label={relativeToWorktree(path, worktreePath)}>
      <NumberedLines path={path} {...excerpt} />
    </FilePreview>
  )
}
