import { create } from '@bufbuild/protobuf'
import { callsOf, registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { readStoredAccounts } from '@main/integrations'
import { CapabilityService, GetCapabilityLevelResponseSchema } from '@shared/schema/havrindel/v1/capability_pb'
import { CheckLegalAgreementRequestSchema, LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import { type GitIdentity, readGitIdentity } from '../readiness/git-status'
import type { Programs } from '../readiness/programs'
import { findProjectByDirectory, listProjects } from '../records/repository-record'
import { deriveCapabilityLevel } from './capability-level'

interface CapabilityNeeds {
  connection: DatabaseConnection
  programs: Programs
  /** Adds the folders that the user's shell has gained on its PATH since the start. */
  refreshPath(): Promise<void>
}

/**
 * Tells how far the setup has come. Windows ask whenever they get the focus, so this looks only for what the levels
 * need: the full readiness check and the list of projects start many more processes.
 */
export function registerCapabilityService(registry: ServiceRegistry, needs: CapabilityNeeds): void {
  registerService(registry, CapabilityService, {
    async getCapabilityLevel({ repoPath }) {
      const { providers, git, ...machineGates } = await inspectMachine(registry, needs).catch(() => NOTHING)
      const projectId = machineGates.hasRepositories
        ? findProjectByDirectory(needs.connection, repoPath)?.id
        : undefined
      const { level, gates } = await deriveCapabilityLevel(providers, { repoPath, projectId }, machineGates)
      return create(GetCapabilityLevelResponseSchema, {
        level,
        ...gates,
        gitInstalled: git.installed,
        gitHasUserName: git.hasUserName,
        gitHasUserEmail: git.hasUserEmail,
      })
    },
  })
}

const NO_GIT: GitIdentity = { installed: false, hasUserName: false, hasUserEmail: false }

/** The machine's assumed state when it could not be inspected. */
const NOTHING: Awaited<ReturnType<typeof inspectMachine>> = {
  providers: {},
  git: NO_GIT,
  hasLegalAgreement: false,
  hasCodeAgent: false,
  hasGit: false,
  hasRepositories: false,
}

async function inspectMachine(registry: ServiceRegistry, { connection, programs, refreshPath }: CapabilityNeeds) {
  // First, since it fails before the database is open.
  const hasRepositories = listProjects(connection).length > 0
  const [providers, { agreementCurrent }, isAgentOnPath, git] = await Promise.all([
    readStoredAccounts(registry),
    callsOf(registry, LegalService).checkLegalAgreement(create(CheckLegalAgreementRequestSchema)),
    hasClaudeOrOpenCode(programs),
    programs.resolveBinary('git').then(readGitIdentity, () => NO_GIT),
  ])
  let hasCodeAgent = isAgentOnPath
  // The user is being asked to install an agent, and the installers add a folder of their own to the shell's PATH.
  if (agreementCurrent && !hasCodeAgent) {
    await refreshPath()
    hasCodeAgent = await hasClaudeOrOpenCode(programs)
  }
  return {
    providers,
    git,
    hasLegalAgreement: agreementCurrent,
    hasCodeAgent,
    hasGit: git.installed && git.hasUserName && git.hasUserEmail,
    hasRepositories,
  }
}

async function hasClaudeOrOpenCode({ findOnPath, resolveBinary }: Programs): Promise<boolean> {
  if (await findOnPath('opencode')) return true
  return resolveBinary('claude').then(
    () => true,
    () => false,
  )
}
