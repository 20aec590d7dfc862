import type { IdeConfiguration } from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { createStore } from '@ui/shell'

/** The editors in which a file or a worktree can be opened, in the main process's order. */
export const useIdeConfigsStore = createStore<{ configs: readonly IdeConfiguration[] }>(() => ({ configs: [] }))

export const findDefaultIdeConfig = (configs: readonly IdeConfiguration[]) => configs.find(({ isDefault }) => isDefault)
