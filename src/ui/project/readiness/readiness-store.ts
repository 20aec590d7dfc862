import { createStore } from '@ui/shell'
import { type AccountNeeds, accountNeeds } from './account-needs'

export interface Findings extends AccountNeeds {
  /** The provider of the repository's remote. */
  scmProvider: string | null
  /** There are stored accounts, but the key store that has their key is locked, or their file is damaged. */
  areAccountsUnreadable: boolean
  /** Null when the workflow is valid. */
  workflowValidationErrors: string[] | null
  /** Ivra goes on with the last workflow that it has read, because the checkout has none. */
  isWorkflowMissing: boolean
  /** Files that could not be set up, for reasons other than a mistake in the workflow. */
  fileErrors: string[]
  /** The project's directory, once it is known to be deleted. */
  deletedDirectoryPath: string | null
}

/** Missing accounts and workflow errors of the open project. `useRepositoryReadiness` fills it. */
export const useReadinessStore = createStore<Findings>(() => ({
  ...accountNeeds({ credentials: undefined, projectId: '', trackerProvider: null, scmProvider: null }),
  scmProvider: null,
  areAccountsUnreadable: false,
  workflowValidationErrors: null,
  isWorkflowMissing: false,
  fileErrors: [],
  deletedDirectoryPath: null,
}))
