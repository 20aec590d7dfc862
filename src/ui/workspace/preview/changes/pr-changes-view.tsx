import type { ChangedFile, PullRequestParams } from '@shared/pull-requests'
import { useHighlighter } from '@ui/chat'
import { parseUnifiedDiff } from '@ui/project'
import { EmptyState } from '@ui/shell'
import { FileDiff } from 'lucide-react'
import { useAnswer } from '../../use-answer'
import { ChangeCounts, countOf } from './change-counts'
import styles from './changes.module.css'
import { DiffScreen, Failure, Loading, NoLines } from './diff-screen'
import { DiffView } from './diff-view'
import { FileList, type ListedFile } from './file-list'

const PR_DIFF_MAX_LINES = 5000

interface DiffProps {
  request: PullRequestParams
  /** Changes when the pull request's content does. */
  revision: string
}

interface Props extends DiffProps {
  openPath: string | null
  onOpen(path: string | null): void
}

/** The files that a pull request changes, and the diff of each. */
export function PrChangesView({ request, revision, openPath, onOpen }: Props) {
  const { value: changed, error } = useAnswer(() => WindowBridge.tracker.getPrChangedFiles(request), revision)
  // Loaded with the list, so that the first diff appears in colour.
  useHighlighter()

  if (error) return <Failure>{error}</Failure>
  if (!changed) return <Loading>Loading changes…</Loading>
  if (changed.length === 0) return <EmptyState icon={FileDiff} title="No changes" />

  const files = changed.map(toListedFile)
  const file = files.find(({ path }) => path === openPath)
  const sum = (field: 'additions' | 'deletions') => changed.reduce((total, one) => total + one[field], 0)
  return (
    <div className={styles.changes}>
      <FileList files={files} isCovered={Boolean(file)} onOpen={onOpen}>
        <footer>
          {countOf(files.length, 'file')} changed
          <ChangeCounts added={sum('additions')} removed={sum('deletions')} />
        </footer>
      </FileList>
      {file && (
        <DiffScreen file={file} files={files} onOpen={onOpen}>
          <PrFileDiff key={file.path} file={file} request={request} revision={revision} />
        </DiffScreen>
      )}
    </div>
  )
}

function toListedFile({ path, from, status, additions, deletions, binary }: ChangedFile): ListedFile {
  const size = binary ? 'binary' : { added: additions, removed: deletions }
  return { path, from, letter: status, size, canOpen: !binary }
}

function PrFileDiff({ file, request, revision }: DiffProps & { file: ListedFile }) {
  const { added = 0, removed = 0 } = typeof file.size === 'object' ? file.size : {}
  // A diff that is known to be too large is not even fetched.
  const isTooLarge = added + removed > PR_DIFF_MAX_LINES
  const { value: lines, error } = useAnswer(
    async () =>
      isTooLarge
        ? []
        : parseUnifiedDiff(await WindowBridge.tracker.getPrFileDiff({ ...request, file_path: file.path })),
    `${revision} ${isTooLarge}`,
  )
  if (isTooLarge || (lines && lines.length > PR_DIFF_MAX_LINES)) {
    return <EmptyState icon={FileDiff} title="Diff too large to display" description={`+${added} / −${removed}`} />
  }
  if (error) return <Failure>{error}</Failure>
  if (!lines) return <Loading>Loading diff…</Loading>
  return lines.length === 0 ? <NoLines file={file} /> : <DiffView lines={lines} filePath={file.path} numbersContext />
}
