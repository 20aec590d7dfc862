import type { PrListItem } from '@shared/pull-requests'
import type { PrFilter } from '../contracts/source-control'

export interface Account {
  username?: string
  nickname?: string
  display_name?: string
}

interface Endpoint {
  branch: { name: string }
  commit?: { hash: string } | null
  /** Null when the fork was deleted. */
  repository?: { full_name: string } | null
}

export interface PullRequest {
  id: number
  title: string
  description?: string
  state: string
  draft?: boolean
  source: Endpoint
  destination: Endpoint
  author?: Account | null
  reviewers?: Account[]
  close_source_branch?: boolean
  links: { html: { href: string } }
}

export interface Comment {
  id: number
  content: { raw: string }
  user?: Account | null
  /** `to` and `start_to` are lines of the new file. */
  inline?: { path: string; to?: number | null; start_to?: number | null }
  created_on: string
  updated_on: string
  links: { html: { href: string } }
}

const CLOSED_STATES = ['MERGED', 'DECLINED', 'SUPERSEDED']
const STATES_OF_FILTER: Record<string, string[]> = { closed: CLOSED_STATES, all: ['OPEN', ...CLOSED_STATES] }

export function toListItem({ id, title, description, source, destination, state, links }: PullRequest): PrListItem {
  const [head, base] = [source.branch.name, destination.branch.name]
  const isFork = source.repository?.full_name !== destination.repository?.full_name
  return {
    ...{ number: id, title, body: description ?? '', state: stateOf(state), url: links.html.href },
    ...{ head, base, ...(isFork && { isFork }) },
  }
}

export function stateOf(state: string): string {
  return state === 'DECLINED' || state === 'SUPERSEDED' ? 'closed' : state.toLowerCase()
}

/** Empty for a deleted account. */
export function nameOf(account?: Account | null): string {
  return account?.nickname || account?.display_name || ''
}

/** The states also go into `state`, since the service lists only open pull requests unless that asks for others. */
export function listQuery({ state, base }: PrFilter): string {
  const states = state ? (STATES_OF_FILTER[state] ?? [state.toUpperCase()]) : []
  const anyState = states.map((name) => `state = ${quote(name)}`).join(' OR ')
  const terms = [states.length > 1 ? `(${anyState})` : anyState, base && `destination.branch.name = ${quote(base)}`]
  const q = terms.filter(Boolean).join(' AND ')

  const query = new URLSearchParams({ pagelen: '50', ...(q && { q }) })
  for (const name of states) query.append('state', name)
  return `${query}`
}

function quote(value: string): string {
  return `"${value.replace(/["\\]/g, '\\$&')}"`
}
