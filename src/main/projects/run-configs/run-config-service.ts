import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { pathExists } from '@main/core/files/path-exists'
import { readProjectFile } from '@main/core/files/project-file'
import { uuidv7 } from '@main/core/uuid'
import { listOf, objectOf } from '@shared/json-object'
import {
  CreateRunConfigurationResponseSchema,
  DeleteRunConfigurationResponseSchema,
  ListRunConfigurationsResponseSchema,
  RunConfigService,
  UpdateRunConfigurationResponseSchema,
} from '@shared/schema/havrindel/v1/run_config_pb'
import { findProject } from '../records/repository-record'
import { writeJsonFile } from '../workflow/json-file'

type Configuration = ReturnType<typeof toConfiguration>

const FILE = '.ivra/run-configs.json'

/** People and agents edit the file too, so every call reads it afresh. */
export function registerRunConfigService(registry: ServiceRegistry, connection: DatabaseConnection): void {
  function directoryOf(projectId: string): string {
    const project = findProject(connection, projectId)
    if (!project) throw new Error(`Repository not found: ${projectId}`)
    return project.directory_path
  }

  /** A file that cannot be used is left as it is. */
  function change(projectId: string, edit: (configurations: Configuration[]) => Configuration[]) {
    const directory = directoryOf(projectId)
    const { configurations, error } = readConfigurations(directory)
    if (error) throw new Error(error)
    const configFile = { configurations: edit(configurations) }
    writeJsonFile(directory, FILE, configFile)
    return { configFile }
  }

  registerService(registry, RunConfigService, {
    async listRunConfigurations({ repositoryWindowId }) {
      const directory = directoryOf(repositoryWindowId)
      await pathExists(directory)
      return create(ListRunConfigurationsResponseSchema, readConfigurations(directory))
    },

    async createRunConfiguration({ repositoryWindowId, name, commands }) {
      const added = toConfiguration({ id: uuidv7(), name, commands: commands.map((one) => ({ ...one, id: uuidv7() })) })
      const changed = change(repositoryWindowId, (all) => [...all, added])
      return create(CreateRunConfigurationResponseSchema, changed)
    },

    async updateRunConfiguration({ repositoryWindowId, configuration }) {
      if (!configuration) throw new Error('configuration is required')
      const changed = change(repositoryWindowId, (all) => {
        const index = all.findIndex(({ id }) => id === configuration.id)
        if (index === -1) throw new Error(`Configuration not found: ${configuration.id}`)
        return all.with(index, toConfiguration(configuration))
      })
      return create(UpdateRunConfigurationResponseSchema, changed)
    },

    async deleteRunConfiguration({ repositoryWindowId, configurationId }) {
      const changed = change(repositoryWindowId, (all) => all.filter(({ id }) => id !== configurationId))
      return create(DeleteRunConfigurationResponseSchema, changed)
    },
  })
}

function readConfigurations(directory: string): { configurations: Configuration[]; error?: string } {
  const unusable = (error: string) => ({ configurations: [], error })
  try {
    const text = readProjectFile(directory, FILE)
    if (text === undefined) return { configurations: [] }
    const { configurations } = objectOf(JSON.parse(text))
    if (!Array.isArray(configurations)) return unusable('Invalid format: expected { configurations: [...] }')
    return { configurations: withOwnIds(configurations.map(toConfiguration)) }
  } catch (error) {
    return unusable(`${error instanceof SyntaxError ? 'Malformed JSON in' : 'Failed to read'} run-configs.json`)
  }
}

/** In a file that was edited by hand, ids are missing or copied. The same file always gives the same ids. */
function withOwnIds(configurations: Configuration[]): Configuration[] {
  const taken = new Set<string>()
  return configurations.map((configuration, index) => {
    const id = configuration.id && !taken.has(configuration.id) ? configuration.id : `${configuration.id}#${index + 1}`
    taken.add(id)
    return { ...configuration, id }
  })
}

/** Exactly the keys of the file, in its order. */
function toConfiguration(value: unknown) {
  const { id, name, commands } = objectOf(value)
  return {
    id: textOf(id),
    name: textOf(name),
    commands: listOf(commands)
      .map(objectOf)
      .map((command) => ({ id: textOf(command.id), name: textOf(command.name), command: textOf(command.command) })),
  }
}

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')
