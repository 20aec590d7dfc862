import { parseEpicBranch } from '@shared/epic-branch'
import { isFinished, type PrDetails } from '@shared/pull-requests'
import { type AgentTab, useBoardStore, useGitStatusStore, useSettingsStore } from '@ui/project'
import { isPersistentTab, isPreparing, workingDirectoryOf } from '@ui/session/tabs'
import { openInBrowser, ProviderIcon } from '@ui/shell'
import { ArrowUpRight } from 'lucide-react'
import { useEpicOfTab } from '../../epic/epic-of-tab'
import { hasLiveSession } from '../../tasks/card-texts'
import { useAnswer } from '../../use-answer'
import { ChangeCounts, countOf } from '../changes/change-counts'
import { openPrFlow } from '../flow/pr-flows'
import { requestAgentConfirm } from './agent-gate'
import { type Hosting, webPageOf } from './hosting'
import { computeMergeState, describePrState, MERGE_STATES } from './merge-state'
import styles from './pull-request.module.css'

interface Props {
  tab: AgentTab
  hosting: Hosting
}

export function PrHeader({ tab, hosting, details }: Props & { details: PrDetails }) {
  const { provider } = hosting
  const isLocal = provider === 'local'
  const url = isLocal ? '' : webPageOf(tab.pullRequest?.url || details.url)
  const state = describePrState(details.merged ? 'merged' : details.state)
  const merge = computeMergeState(details)
  // The repository may have lost the commits of a finished one.
  const isCounted = isLocal && !isFinished(details)
  const title = (
    <>
      {details.title} <span>#{details.number}</span>
    </>
  )
  return (
    <header className={styles.header}>
      <h2>
        {url ? (
          <button type="button" className={styles.link} onClick={() => openInBrowser(url)}>
            {title}
            <ArrowUpRight size={14} aria-hidden />
          </button>
        ) : (
          title
        )}
      </h2>
      <div className={styles.meta}>
        <span className={styles.badge} data-tone={state.tone}>
          <ProviderBadge provider={provider} />
          {state.label}
        </span>
        {!isFinished(details) && (
          <span className={styles.mergeState} data-tone={MERGE_STATES[merge.state].tone} role="status">
            {MERGE_STATES[merge.state].label}
            {merge.reason && `: ${merge.reason}`}
          </span>
        )}
        {/* Bitbucket does not count the lines, and Azure DevOps not even the files. */}
        <span className={styles.size}>
          {(isCounted || details.additions + details.deletions > 0) && (
            <ChangeCounts added={details.additions} removed={details.deletions} />
          )}{' '}
          {(isCounted || details.changedFiles > 0) && countOf(details.changedFiles, 'file')}
        </span>
      </div>
      <Facts hosting={hosting} author={details.author} url={url} from={details.headRefName} to={details.baseRefName} />
    </header>
  )
}

/** For a tab that has changes, but no pull request yet. */
export function ChangesOnlyHeader({ tab, hosting, hasWork }: Props & { hasWork: boolean }) {
  const status = useGitStatusStore(({ statuses }) => statuses.get(workingDirectoryOf(tab)))
  const author = useSettingsStore((settings) => settings.repoVcsUsername)
  const base = useBaseOfTab(tab, hosting)
  const label = 'Create a pull request'
  if (!tab.worktreePath) {
    return (
      <header className={styles.header}>
        <h2>Unsaved changes in the project directory</h2>
      </header>
    )
  }
  // The agent opens the pull request when its work is done.
  const isAgentsTask = isPersistentTab(tab) && hasLiveSession(tab)
  const title = isAgentsTask ? 'Work in progress' : 'New pull request'
  return (
    <header className={styles.header}>
      <h2>{tab.name ? `${title}: ${tab.name}` : title}</h2>
      <div className={styles.meta}>
        {!isAgentsTask && (
          <span className={styles.badge} data-tone="warning">
            <ProviderBadge provider={hosting.provider} />
            <span>
              <button
                type="button"
                data-muted={isPersistentTab(tab) || undefined}
                disabled={isPreparing(tab) || !hasWork}
                onClick={() => requestAgentConfirm(tab, () => openPrFlow(tab.id, 'create'), label)}
              >
                {label}
              </button>{' '}
              to save changes
            </span>
          </span>
        )}
        <span className={styles.size}>{countOf(status ? status.files.length + status.unlisted : 0, 'file')}</span>
      </div>
      <Facts hosting={hosting} author={author} url="" from={status?.branch} to={base} />
    </header>
  )
}

/** The branch that the tab's pull request will go into; empty until it is known. */
function useBaseOfTab(tab: AgentTab, { baseBranch }: Hosting): string {
  const epic = useEpicOfTab(tab)
  const tracker = useBoardStore((board) => board.trackerParams)
  const { value: pr, error } = useAnswer(
    async () => epic && tracker && WindowBridge.tracker.findPrForIssue({ ...tracker, issueNumber: epic }),
    `${epic} ${Boolean(tracker)}`,
  )
  if (!epic || error) return baseBranch
  if (pr === undefined) return ''
  return pr && !pr.merged && parseEpicBranch(pr.headRefName).isEpicSubtaskPr ? pr.headRefName : baseBranch
}

function ProviderBadge({ provider }: { provider: string }) {
  return provider === 'local' ? (
    <i className={styles.dot} aria-hidden />
  ) : (
    <ProviderIcon provider={provider} size={12} />
  )
}

interface FactsProps {
  hosting: Hosting
  author: string | null
  url: string
  from: string | undefined
  to: string
}

function Facts({ hosting: { provider, missing }, author, url, from, to }: FactsProps) {
  return (
    <dl className={styles.facts}>
      {from && (
        <div>
          <dt>from</dt>
          <dd title={from}>
            <code>{from}</code>
          </dd>
        </div>
      )}
      <div>
        <dt>to</dt>
        <dd title={to}>{to && <code>{to}</code>}</dd>
      </div>
      {author && (
        <div>
          <dt>author</dt>
          <dd title={author}>{author}</dd>
        </div>
      )}
      <div>
        <dt>url</dt>
        <dd title={url}>
          {url ? (
            <button type="button" className={styles.link} onClick={() => openInBrowser(url)}>
              {url}
            </button>
          ) : (
            <span>{provider === 'local' ? `n/a — ${missing}` : '(None)'}</span>
          )}
        </dd>
      </div>
    </dl>
  )
}
