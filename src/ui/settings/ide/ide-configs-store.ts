import { fromBinary } from '@bufbuild/protobuf'
import {
  type IdeConfiguration,
  IdeConfigurationService,
  ListIdeConfigurationsResponseSchema,
} from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { callsOf, createStore } from '@ui/shell'
import { useEffect } from 'react'

interface IdeConfigs {
  /** In the main process's order. */
  configs: readonly IdeConfiguration[]
  loaded: boolean
  /** Fetches the list, and follows its changes for as long as the page lives. */
  loadConfigs(): Promise<void>
  createConfig(name: string, command: string): Promise<void>
  updateConfig(id: string, changes: { name?: string; command?: string; isActive?: boolean }): Promise<void>
  deleteConfig(id: string): Promise<void>
  setDefault(id: string): Promise<void>
}

const calls = callsOf(IdeConfigurationService)

/** The editors in which a file or a worktree can be opened. */
export const useIdeConfigsStore = createStore<IdeConfigs>((set) => {
  const keep = ({ configurations }: { configurations: IdeConfiguration[] }) =>
    set({ configs: configurations, loaded: true })
  let isSubscribed = false
  let loading: Promise<void> | undefined

  return {
    configs: [],
    loaded: false,
    loadConfigs() {
      if (!isSubscribed) {
        WindowBridge.onIdeConfigsUpdated((bytes) => keep(fromBinary(ListIdeConfigurationsResponseSchema, bytes)))
        isSubscribed = true
      }
      loading ??= calls
        .listIdeConfigurations({})
        .then(keep)
        .finally(() => (loading = undefined))
      return loading
    },
    createConfig: async (name, command) => keep(await calls.createIdeConfiguration({ name, command })),
    updateConfig: async (id, changes) => keep(await calls.updateIdeConfiguration({ id, ...changes })),
    deleteConfig: async (id) => keep(await calls.deleteIdeConfiguration({ id })),
    setDefault: async (id) => keep(await calls.setDefaultIdeConfiguration({ id })),
  }
})

/** The list of editors, loaded when a window first needs it. */
export function useIdeConfigs(): readonly IdeConfiguration[] {
  useEffect(() => {
    const { loaded, loadConfigs } = useIdeConfigsStore.getState()
    if (!loaded) void loadConfigs()
  }, [])
  return useIdeConfigsStore(({ configs }) => configs)
}

export const findDefaultIdeConfig = (configs: readonly IdeConfiguration[]) => configs.find(({ isDefault }) => isDefault)
