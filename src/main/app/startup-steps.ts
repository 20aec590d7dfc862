import { create } from '@bufbuild/protobuf'
import { type McpBridgeHandle, startMcpBridge } from '@main/agent-bridge'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import { DamagedDatabaseError } from '@main/core/database/database-file'
import { resolveSocketPath } from '@main/core/environment/socket-path'
import type { StartupStep, StepResult } from '@main/core/startup/pipeline'
import { errorMessageOf } from '@shared/error-message'
import {
  DatabaseService,
  InitializeRequestSchema,
  RunMigrationsRequestSchema,
} from '@shared/schema/havrindel/v1/database_pb'
import {
  CheckReadinessRequestSchema,
  type ReadinessResult,
  ReadinessService,
} from '@shared/schema/havrindel/v1/readiness_pb'

interface StartupContext {
  mcpBridge?: McpBridgeHandle
  /** Missing when the check itself failed. */
  readinessResult?: ReadinessResult
}

interface StepNeeds {
  dataDir: string
  /** Settles when child processes can be started. */
  environment: Promise<unknown>
  /** Repairs the database if the user wants that; false if not. */
  offerRepair(problem: DamagedDatabaseError): Promise<boolean>
}

/** The steps that must succeed, in this order, before the first page gets answers. */
export function createStartupSteps(registry: ServiceRegistry, { dataDir, environment, offerRepair }: StepNeeds) {
  const context: StartupContext = {}
  const database = callsOf(registry, DatabaseService)

  const steps: StartupStep[] = [
    {
      name: 'Initializing database...',
      stageKey: 'database',
      successMessage: 'Database ready',
      execute: () =>
        attempt(
          async () => {
            const initialize = () => database.initialize(create(InitializeRequestSchema))
            await initialize().catch(async (error) => {
              if (!(error instanceof DamagedDatabaseError && (await offerRepair(error)))) throw error
              await initialize()
            })
          },
          (error) => `Failed to initialize database: ${errorMessageOf(error)}`,
        ),
    },
    {
      name: 'Running migrations...',
      stageKey: 'migrations',
      successMessage: 'Migrations complete',
      execute: () =>
        attempt(
          () => database.runMigrations(create(RunMigrationsRequestSchema)),
          (error) => `Migration failed: ${errorMessageOf(error)}`,
        ),
    },
    {
      name: 'Starting MCP bridge...',
      stageKey: 'services',
      successMessage: 'MCP bridge ready',
      execute: () =>
        attempt(
          async () => {
            context.mcpBridge = await startMcpBridge(resolveSocketPath(dataDir, process.platform))
          },
          (error) => `MCP bridge failed: ${(error instanceof Error && error.stack) || errorMessageOf(error)}`,
        ),
    },
    {
      name: 'Checking your setup…',
      stageKey: 'setup',
      successMessage: 'Setup check complete',
      execute: async () => {
        await environment
        const check = callsOf(registry, ReadinessService).checkReadiness(create(CheckReadinessRequestSchema))
        context.readinessResult = await check.then(
          ({ result }) => result,
          () => undefined, // Logged by the registry; a missing answer never stops the start.
        )
        return { success: true }
      },
    },
  ]
  return { steps, context }
}

async function attempt(work: () => Promise<unknown>, describe: (error: unknown) => string): Promise<StepResult> {
  try {
    await work()
    return { success: true }
  } catch (error) {
    return { success: false, error: describe(error) }
  }
}
