import { RunConfigService, type RunConfiguration } from '@shared/schema/havrindel/v1/run_config_pb'
import { callsOf } from '@ui/shell'

export interface RunConfigFields {
  name: string
  commands: { id: string; name: string; command: string }[]
}

export type RunConfigClient = ReturnType<typeof createRunConfigClient>

export function createRunConfigClient(repositoryWindowId: string) {
  const calls = callsOf(RunConfigService)
  return {
    async list(): Promise<RunConfiguration[]> {
      const { configurations, error } = await calls.listRunConfigurations({ repositoryWindowId })
      if (error) throw new Error(error)
      return configurations
    },

    async create(fields: RunConfigFields): Promise<RunConfiguration> {
      const { configFile } = await calls.createRunConfiguration({ repositoryWindowId, ...fields })
      const created = configFile?.configurations.at(-1)
      if (!created) throw new Error('Create returned empty config file')
      return created
    },

    async update(configuration: RunConfigFields & { id: string }): Promise<RunConfiguration> {
      const { configFile } = await calls.updateRunConfiguration({ repositoryWindowId, configuration })
      const updated = configFile?.configurations.find(({ id }) => id === configuration.id)
      if (!updated) throw new Error('Update did not return the updated configuration')
      return updated
    },

    async delete(configurationId: string): Promise<void> {
      await calls.deleteRunConfiguration({ repositoryWindowId, configurationId })
    },
  }
}
