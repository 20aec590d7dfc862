import { parseUnifiedDiff, useGitStatusStore } from '@ui/project'
import { EmptyState } from '@ui/shell'
import { FileCheck } from 'lucide-react'
import { useAnswer } from '../../use-answer'
import styles from './changes.module.css'
import { DiffScreen, Failure, Loading } from './diff-screen'
import { DiffView } from './diff-view'
import type { ListedFile } from './file-list'

interface Props {
  worktreePath: string
  path: string
  onClose(): void
}

/** What the branch has committed to one file. For branches whose changes are not listed here. */
export function CommittedFileView({ worktreePath, path, onClose }: Props) {
  // It changes with each commit.
  const revision = useGitStatusStore(({ statuses }) => statuses.get(worktreePath)?.lastChecked)
  const { value: lines, error } = useAnswer(
    async () => parseUnifiedDiff(await WindowBridge.git.getCommittedDiff(worktreePath, path)),
    `${revision} ${path}`,
  )
  const file: ListedFile = { path, letter: 'M', canOpen: true }
  return (
    <div className={styles.changes}>
      <DiffScreen file={file} files={[file]} crumb="Changes" onOpen={onClose}>
        {error ? (
          <Failure title="Failed to load diff">{error}</Failure>
        ) : !lines ? (
          <Loading>Loading diff…</Loading>
        ) : lines.length === 0 ? (
          <EmptyState icon={FileCheck} title="This file is the same as in the base branch" />
        ) : (
          <DiffView lines={lines} filePath={path} numbersContext />
        )}
      </DiffScreen>
    </div>
  )
}
