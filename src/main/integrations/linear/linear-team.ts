/*
 * Reads the workflow states, labels and cycles of one team, and creates a label that is missing.
 * It keeps only the client and the team's id, so every call asks Linear afresh and sees changes
 * made elsewhere. Resolving a label goes through a lookup, an attempt to create it and, if that
 * fails, a second lookup.
 */
import type { Sprint, StatusOption } from '@shared/issues'
import { equalsIgnoringCase } from '../contracts/remote-tracker-rules'
import type { LinearApiClient, Variables } from './linear-api-client'
import type { WorkflowState } from './linear-issue'

/**
 * A query with this parent must declare `$teamId`, which `#variables` does.
 */
const TEAM = 'team(id: $teamId)'

/** The workflow states, labels and cycles of one Linear team. */
export class LinearTeam {
  readonly #api: LinearApiClient
  readonly #id: string
  readonly #variables: Variables

  constructor(api: LinearApiClient, id: string) {
    this.#api = api
    this.#id = id
    this.#variables = { teamId: ['String!', id] }
  }

  read(): Promise<{ id: string; name: string }> {
    return this.#api.query(`${TEAM} { id name }`, this.#variables)
  }

  listStates(): Promise<(StatusOption & WorkflowState)[]> {
    return this.#api.list({ parent: TEAM, field: 'states', selection: 'id name color type' }, this.#variables)
  }

  /** Creates the label when neither the team nor the workspace has it. */
  async resolveLabelId(name: string): Promise<string> {
    const existing = await this.#findLabelId(name)
    // A group with the same name is not found by the lookup, so a real label is created beside it.
    if (existing) return existing
    try {
      const { issueLabel } = await this.#api.mutate<{ issueLabel: { id: string } }>(
        'issueLabelCreate(input: { teamId: $teamId, name: $name })',
        { ...this.#variables, name: ['String!', name] },
        'issueLabel { id }',
      )
      return issueLabel.id
    } catch (error) {
      // An epic's issues are labelled in parallel, and only one of those calls can create the label.
      const createdMeanwhile = await this.#findLabelId(name)
      // Still no label means that the creation failed for another reason, so the caller gets that
      // first error.
      if (!createdMeanwhile) throw error
      return createdMeanwhile
    }
  }

  /** Its `id` is the cycle's number. */
  async findActiveCycle(): Promise<Sprint | null> {
    const { activeCycle } = await this.#api.query<{
      activeCycle: { number: number; name: string | null; startsAt: string; endsAt: string } | null
    }>(`${TEAM} { activeCycle { number name startsAt endsAt } }`, this.#variables)
    // Null when no cycle is running at the moment.
    if (!activeCycle) return null
    const { number, name, startsAt, endsAt } = activeCycle
    // A cycle without a name gets one from its number: 5 becomes "Cycle 5", with the id "5" that
    // `findCycleId` can look up again as a number.
    return { id: `${number}`, name: name || `Cycle ${number}`, state: 'active', startDate: startsAt, endDate: endsAt }
  }

  async findCycleId(number: number): Promise<string | undefined> {
    const [cycle] = await this.#api.list<{ id: string }>(
      { parent: TEAM, field: 'cycles', filter: 'number: { eq: $number }', selection: 'id' },
      { ...this.#variables, number: ['Float!', number] },
    )
    return cycle?.id
  }

  async #findLabelId(name: string): Promise<string | undefined> {
    // A label without a team belongs to the whole workspace.
    const filter = 'or: [{ team: { id: { eq: $teamId } } }, { team: { null: true } }]'
    // `$teamId` is an ID here and not a String as in `#variables`, because GraphQL checks a
    // variable's type against the place where it is used.
    const labels = await this.#api.list<{ id: string; name: string; isGroup: boolean }>(
      { field: 'issueLabels', filter, selection: 'id name isGroup' },
      { teamId: ['ID', this.#id] },
    )
    // The name is compared here and not in the filter, so all the labels are read first. A group
    // only holds other labels and cannot itself be put on an issue.
    return labels.find((label) => !label.isGroup && equalsIgnoringCase(label.name, name))?.id
  }
}
