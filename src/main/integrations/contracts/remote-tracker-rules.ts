import { DEFAULT_DISPATCH_LABEL } from '@shared/dispatch'
import { errorMessageOf } from '@shared/error-message'
import type {
  BoardItem,
  ConditionalStatusChangeResult,
  ProjectEntry,
  StatusChangeResult,
  TrackerParams,
} from '@shared/issues'
import { hasStatus } from '../http/api-error'
import { buildIvraUri } from '../issue-registry/issue-uri'
import type { ConditionalStatusChange, StatusChange } from './issue-tracker'

export const NOT_CONFIGURED = 'status_not_configured'
/** Agents look among the finished issues for an earlier fix. Over the years there can be thousands. */
export const MAX_FINISHED_ISSUES = 100

/** The label of the issues that agents may take. */
export function trackerLabelOf({ label }: TrackerParams): string {
  return label || DEFAULT_DISPATCH_LABEL
}

/**
 * GitHub and Linear take "Ivra" and "ivra" for one label, and give it in the spelling in which it was created. The rest of
 * Ivra knows the tracker's label in that of the project's settings.
 */
export function spellLabel(label: string, params: TrackerParams): string {
  const own = trackerLabelOf(params)
  return equalsIgnoringCase(label, own) ? own : label
}

/** The `ivraUri` member of a card, when the project is known. */
export function uriOfCard({ repository_window_id }: TrackerParams, provider: string, key: string) {
  return repository_window_id ? { ivraUri: buildIvraUri(repository_window_id, provider, key) } : {}
}

/** "In Review", "in review" and "InReview" are one status. */
export function normalizeStatus(name: string): string {
  return name.toLowerCase().replace(/\s/g, '')
}

export function equalsIgnoringCase(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}

/** Whether a finished status says that nobody did the work, as "Won't Do", "Cancelled" and "Duplicate" do. */
export function meansNotDone(status: string): boolean {
  return /\b(won['’]?t|not\b|cancel|reject|declin|duplicat|invalid|abandon|obsolet)/i.test(status)
}

/** The tracker's id of a status, if the project's settings name one. */
export function configuredStatusId({ status_options = {} }: TrackerParams, status: string): string | undefined {
  return Object.entries(status_options).find(([name]) => normalizeStatus(name) === normalizeStatus(status))?.[1]
}

/** The answer of `addToProject` for trackers whose issues are always on the board. */
export function alreadyOnBoard(numbers: number[]): Record<string, ProjectEntry> {
  return Object.fromEntries(numbers.map((number) => [number, { itemId: `${number}` }]))
}

export function statusNotConfigured(statusName: string): ConditionalStatusChangeResult {
  return { updated: false, currentStatus: '', error: NOT_CONFIGURED, statusName }
}

/** For the note on a new issue. */
export function describeUnknownStatus(status: string, known: { name: string }[]): string {
  const names = known.map(({ name }) => `"${name}"`).join(', ')
  return `The issue is not in "${status}", because there are only these statuses: ${names}`
}

/** A status change; without `expectedStatus` it is unconditional. */
export type Move = Omit<ConditionalStatusChange, 'expectedStatus'> & { expectedStatus?: string }
export type MoveResults = Record<string, ConditionalStatusChangeResult>

/** `setIssueStatus` in terms of a tracker's `checkAndSetStatus`. */
export async function moveUnconditionally(
  changes: StatusChange[],
  move: (moves: Move[]) => Promise<MoveResults>,
): Promise<Record<string, StatusChangeResult>> {
  const results = await move(changes.map(({ issueNumber, status }) => ({ issueNumber, newStatus: status })))
  return Object.fromEntries(
    Object.entries(results).map(([number, { updated, currentStatus: _, ...failure }]) => [
      number,
      { success: updated, ...failure },
    ]),
  )
}

/** For trackers that move one issue per request. A failure becomes that issue's result. */
export async function moveOneByOne(
  moves: Move[],
  moveOne: (move: Move) => Promise<ConditionalStatusChangeResult>,
): Promise<MoveResults> {
  const results: MoveResults = {}
  for (const move of moves) {
    results[move.issueNumber] = await moveOne(move).catch((error) => {
      // The caller renews an expired sign-in and repeats the call, which is safe while nothing has moved.
      if (hasStatus(error, 401) && !Object.values(results).some(({ updated }) => updated)) throw error
      return { updated: false, currentStatus: '', error: errorMessageOf(error) }
    })
  }
  return results
}

/**
 * Takes the keys or addresses of an issue and its parent, which end with their numbers. A parent in another repository,
 * Jira project or Linear team gives no number: here it would name an unrelated issue.
 */
export function parentNumberOf(issue: string, parent: string | undefined): Pick<BoardItem, 'parent_number'> {
  const [, place, number] = /^(.*\D)(\d+)$/.exec(parent ?? '') ?? []
  return place === issue.replace(/\d+$/, '') ? { parent_number: Number(number) } : {}
}

/** The same for a blocker or sub-issue, with 0 for none. */
export const relatedNumberOf = (issue: string, related: string): number =>
  parentNumberOf(issue, related).parent_number ?? 0
