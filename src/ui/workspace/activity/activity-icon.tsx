import type { ActivityType } from '@ui/session/activity'
import {
  CircleAlert,
  CircleCheck,
  CircleQuestionMark,
  GitBranch,
  GitMerge,
  GitPullRequest,
  List,
  type LucideIcon,
  MessageSquare,
  Play,
  Send,
  ShieldQuestionMark,
  SquareCheck,
  SquarePen,
  X,
  Zap,
} from 'lucide-react'
import styles from './activity.module.css'

type IconKind = ActivityType | 'structured_choice' | 'permission_prompt'

const ACTIVITY_ICON_SIZE = 14

const ACTIVITY_ICONS: Record<
  IconKind,
  [icon: LucideIcon, tone?: 'success' | 'warning' | 'danger' | 'violet' | 'info']
> = {
  agent_status: [MessageSquare],
  tab_renamed: [SquarePen],
  work_started: [Play, 'info'],
  pr_created: [GitPullRequest, 'success'],
  pr_merged: [GitMerge, 'violet'],
  queue_changed: [List],
  agent_completed: [CircleCheck, 'success'],
  needs_attention: [CircleAlert],
  structured_choice: [CircleQuestionMark, 'warning'],
  permission_prompt: [ShieldQuestionMark, 'warning'],
  session_changed: [Zap],
  issue_rejected: [X, 'danger'],
  branch_changed: [GitBranch],
  issue_dispatched: [Send, 'info'],
  ready_to_close: [CircleCheck, 'success'],
  human_review_ready: [SquareCheck, 'success'],
}

export function ActivityIcon({ kind, muted }: { kind: IconKind; muted?: boolean }) {
  const [Icon, tone] = ACTIVITY_ICONS[kind]
  return <Icon size={ACTIVITY_ICON_SIZE} className={styles.icon} data-tone={muted ? undefined : tone} aria-hidden />
}
