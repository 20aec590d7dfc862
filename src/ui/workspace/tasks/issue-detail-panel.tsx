/*
 * Shows the issue with the given number beside the board. `useIssue` gives one answer for the
 * issue and another for its comments, each of them loading, failed or loaded, and each is drawn by
 * its own state. Comments that fail therefore leave the issue readable, while an issue that fails
 * hides the comments too. The tracker's settings and the status colours come from the tasks
 * context instead of props.
 */
import { Badge, Loader, Title } from '@mantine/core'
import type { Issue, IssueComment } from '@shared/issues'
import { formatIssueKey } from '@shared/trackers'
import { documentComponents, Markdown } from '@ui/chat'
import { Banner, IconButton, SectionHeading } from '@ui/shell'
import { ExternalLink, X } from 'lucide-react'
import styles from './issue-detail-panel.module.css'
import { useTasks } from './tasks-context'
import { type Answer, useIssue } from './use-issue'

interface Props {
  /** Null while the panel is closed. */
  issueNumber: string | null
  onClose: () => void
}

/** A read-only view of one issue with its body and comments. */
export function IssueDetailPanel({ issueNumber, onClose }: Props) {
  // Comes before `IssueDetails` is rendered, so a closed panel runs no `useIssue` at all. The
  // `key` below gives each issue a fresh component, so nothing held for the previous number is
  // carried over to the next.
  if (issueNumber === null) return null
  return (
    <aside className={styles.panel} aria-label="Issue details">
      <div className={styles.details}>
        <IssueDetails key={issueNumber} issueNumber={Number(issueNumber)} onClose={onClose} />
      </div>
    </aside>
  )
}

/**
 * The header stands outside the three states, so the panel can be closed while the issue loads and
 * after it failed. Only the issue's key and status wait for the loaded value.
 */
function IssueDetails({ issueNumber, onClose }: { issueNumber: number; onClose: () => void }) {
  const { issue, comments } = useIssue(issueNumber)
  return (
    <>
      <header className={styles.header}>
        {issue.kind === 'loaded' && <IssueState issue={issue.value} />}
        <IconButton icon={X} label="Close panel" size="md" onClick={onClose} />
      </header>
      {issue.kind === 'loading' && (
        <Loader type="dots" size="lg" className={styles.loader} aria-label="Loading the issue" />
      )}
      {issue.kind === 'failed' && (
        <Banner tone="danger" title="Failed to load issue" className={styles.failure}>
          {issue.reason}
        </Banner>
      )}
      {issue.kind === 'loaded' && (
        <>
          <IssueTitle issue={issue.value} />
          <div className={styles.text} key={issueNumber}>
            {issue.value.body && <Markdown components={documentComponents}>{issue.value.body}</Markdown>}
            <Comments comments={comments} />
          </div>
        </>
      )}
    </>
  )
}

function IssueState({ issue: { status, number } }: { issue: Issue }) {
  const { trackerParams, statusColors, onOpenIssueInTracker } = useTasks()
  // A status without a known colour is shown as text alone, without the dot.
  const color = statusColors.get(status)
  return (
    <>
      <span className={styles.key}>{formatIssueKey(number, trackerParams)}</span>
      {color && <i className={styles.dot} style={{ background: color }} />}
      <span className={styles.status}>{status}</span>
      {trackerParams?.provider !== 'local' && (
        <IconButton
          icon={ExternalLink}
          label="Open in tracker"
          size="md"
          onClick={() => onOpenIssueInTracker(number)}
        />
      )}
    </>
  )
}

function IssueTitle({ issue: { title, labels } }: { issue: Issue }) {
  const { trackerParams } = useTasks()
  // The tracker's own label is on the issue for dispatching and tells the reader nothing: with
  // "ivra" set, ["ivra", "bug"] becomes ["bug"]. An issue with no other label gets no label row.
  const shown = labels.filter((label) => label !== trackerParams?.label)
  return (
    <div className={styles.title}>
      <Title order={2} dir="auto">
        {title}
      </Title>
      {shown.length > 0 && (
        <div className={styles.labels}>
          {shown.map((label) => (
            <Badge key={label} color="gray" title={label}>
              {label}
            </Badge>
          ))}
        </div>
      )}
    </div>
  )
}

/**
 * The heading gets a count only when there is at least one comment: `false` and 0 both turn into
 * `undefined`. The avatar spreads the author's name before taking the first element, since plain
 * indexing would cut an emoji or another character outside the basic plane in half.
 */
function Comments({ comments }: { comments: Answer<IssueComment[]> }) {
  return (
    <section className={styles.comments}>
      <SectionHeading count={(comments.kind === 'loaded' && comments.value.length) || undefined}>
        Comments
      </SectionHeading>
      {comments.kind === 'loading' && (
        <Loader type="dots" size="sm" className={styles.loading} aria-label="Loading the comments" />
      )}
      {comments.kind === 'failed' && (
        <Banner tone="danger" title="Failed to load comments">
          {comments.reason}
        </Banner>
      )}
      {comments.kind === 'loaded' && comments.value.length === 0 && <p className={styles.none}>No comments yet</p>}
      {comments.kind === 'loaded' &&
        comments.value.map(({ id, author, createdAt, body }) => (
          <article key={id} className={styles.comment}>
            <header>
              {author && (
                <span className={styles.avatar} aria-hidden>
                  {[...author][0]}
                </span>
              )}
              {author && <strong>{author}</strong>}
              <time dateTime={withZone(createdAt)}>{momentText(withZone(createdAt))}</time>
            </header>
            <Markdown>{body}</Markdown>
          </article>
        ))}
    </section>
  )
}

/** The local tracker gives its times in UTC without saying so, and a browser would take them for local ones. */
function withZone(time: string): string {
  // Matches only a date, one space and a time up to the end: "2026-05-14 09:05:00" becomes
  // "2026-05-14T09:05:00Z". A time that already has a T or a zone does not match and stays as it
  // is, so no second zone is added.
  return /^[\d-]+ [\d:]+$/.test(time) ? `${time.replace(' ', 'T')}Z` : time
}

/**
 * Uses the reader's own language and time zone, so it needs a time that has been through
 * `withZone`. In a zone two hours ahead of UTC, 09:05 UTC reads as 11:05.
 */
function momentText(time: string): string {
  return new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
}
