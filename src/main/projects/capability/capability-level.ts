/*
 * Turns a set of yes-or-no gates into one set-up level. The caller brings the four machine gates,
 * while the two project gates are worked out here from the repository's folder and the stored
 * credentials. An ordered table then decides the level, and the gates are returned beside it.
 */
import { listProjectFolder } from '@main/core/files/project-file'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { resolveTrackerDefaults } from '../records/load-workflow'

interface CapabilityGates {
  hasLegalAgreement: boolean
  hasCodeAgent: boolean
  hasGit: boolean
  hasRepositories: boolean
  hasTracker: boolean
  hasGuardrails: boolean
}

type ProjectGate = 'hasTracker' | 'hasGuardrails'

/** The set-up level reached. Each level needs all the gates below it; every gate is reported regardless. */
export async function deriveCapabilityLevel(
  providers: Record<string, ProviderCredential>,
  { repoPath, projectId }: { repoPath: string; projectId: string | undefined },
  machineGates: Omit<CapabilityGates, ProjectGate>,
): Promise<{ level: CapabilityLevel; gates: CapabilityGates }> {
  const [hasTracker, hasGuardrails] = repoPath
    ? [await isTrackerReady(repoPath, projectId, providers), holdsGuardrails(repoPath)]
    : [false, false]
  const gates = { ...machineGates, hasTracker, hasGuardrails }
  return { level: climb(gates), gates }
}

/**
 * The order is the rule: climb stops at the first closed gate, so moving a row changes the level
 * that a setup reaches.
 */
const LADDER: [keyof CapabilityGates, CapabilityLevel][] = [
  ['hasLegalAgreement', CapabilityLevel.LEGAL_AGREEMENT],
  ['hasCodeAgent', CapabilityLevel.CODE_AGENT],
  ['hasGit', CapabilityLevel.GIT],
  ['hasRepositories', CapabilityLevel.REPOSITORY],
  ['hasTracker', CapabilityLevel.TEAM],
  ['hasGuardrails', CapabilityLevel.GUARDRAILS],
]

function climb(gates: CapabilityGates): CapabilityLevel {
  const firstClosed = LADDER.findIndex(([gate]) => !gates[gate])
  // With hasRepositories as the first closed gate the index is 3, so row 2 gives GIT. A closed row
  // 0 asks for index -1, which is undefined and ends as NONE.
  const reached = firstClosed === -1 ? LADDER.at(-1) : LADDER[firstClosed - 1]
  return reached?.[1] ?? CapabilityLevel.NONE
}

/** The local tracker and GitHub count without an account. Others need the project's own, or one for all projects. */
async function isTrackerReady(
  repoPath: string,
  projectId: string | undefined,
  providers: Record<string, ProviderCredential>,
): Promise<boolean> {
  const { provider = '' } = (await resolveTrackerDefaults(repoPath)) ?? {}
  if (provider === 'local' || provider === 'github') return true
  // For project p0 on linear the second key is `linear:repo:p0`. An entry without a token does not
  // count.
  return [provider, `${provider}:repo:${projectId}`].some((key) => providers[key]?.token)
}

export function holdsGuardrails(directory: string, pattern = /\.ya?ml$/): boolean {
  // An error while listing counts as having no guardrails. The default pattern heeds case, so
  // `rules.YML` does not match.
  try {
    return listProjectFolder(directory, '.ivra/guardrails').some((name) => pattern.test(name))
  } catch {
    return false
  }
}
