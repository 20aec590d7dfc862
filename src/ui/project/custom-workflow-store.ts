import type { CustomWorkflowEntry, CustomWorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { createStore } from '@ui/shell'

interface CustomWorkflowCatalogue {
  /** Category names by their keys. */
  categories: Record<string, string>
  flatWorkflows: { categoryKey: string; categoryName: string; workflowKey: string; workflow: CustomWorkflowEntry }[]
  isEmpty: boolean
  hasMultipleCategories: boolean
}

/** The workflows that the project defines for itself. */
interface CustomWorkflowState extends CustomWorkflowCatalogue {
  schema: CustomWorkflowSchema | undefined
  setCustomWorkflows(schema: CustomWorkflowSchema | undefined): void
}

export const useCustomWorkflowStore = createStore<CustomWorkflowState>((set) => ({
  schema: undefined,
  ...buildCustomWorkflowCatalogue(undefined),
  setCustomWorkflows: (schema) => set({ schema, ...buildCustomWorkflowCatalogue(schema) }),
}))

function buildCustomWorkflowCatalogue(schema: CustomWorkflowSchema | undefined): CustomWorkflowCatalogue {
  const categories = Object.entries(schema?.categories ?? {})
  const flatWorkflows = categories.flatMap(([categoryKey, { name: categoryName, workflows }]) =>
    Object.entries(workflows).map(([workflowKey, workflow]) => ({ categoryKey, categoryName, workflowKey, workflow })),
  )
  return {
    categories: Object.fromEntries(categories.map(([key, { name }]) => [key, name])),
    flatWorkflows,
    isEmpty: flatWorkflows.length === 0,
    hasMultipleCategories: categories.length > 1,
  }
}
