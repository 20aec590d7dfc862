/*
 * Runs the capability service over stubbed credential and legal services, a temporary folder that
 * plays the machine, and a database. A helper builds all of this from a description of the setup,
 * makes one call, and returns the level's name with the flags that came back false. The table's
 * cases override parts of a complete setup, so the expected level shows where a missing piece
 * stops the climb.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { findOnPath, readCodexLogin, resolveBinary } from '@main/agents'
import { callsOf, registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import { DatabaseConnection } from '@main/core/database/connection'
import {
  CapabilityLevel,
  CapabilityService,
  GetCapabilityLevelRequestSchema,
} from '@shared/schema/havrindel/v1/capability_pb'
import {
  CredentialService,
  type CredentialsSchema,
  GetCredentialsResponseSchema,
} from '@shared/schema/havrindel/v1/credential_pb'
import { CheckLegalAgreementResponseSchema, LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import { expect, it, onTestFinished, vi } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerCapabilityService } from './capability-service'

/**
 * A field left out means that the thing is absent: no agreement, no agents, an empty git
 * configuration, no projects, no accounts. Only `connection` differs, since a fresh test database
 * takes its place.
 */
interface Setup {
  agreed?: boolean
  /** The programs on the machine besides git. */
  programs?: string[]
  /** Programs in a folder that was added to the shell's PATH after the start. */
  installedLater?: string[]
  gitSettings?: string
  projects?: number
  accounts?: MessageInitShape<typeof CredentialsSchema>['providers']
  files?: Record<string, string>
  connection?: DatabaseConnection
}

const COMPLETE = {
  agreed: true,
  programs: ['claude'],
  gitSettings: '[user]\nname = Me\nemail = me@example.com',
  projects: 1,
  files: { 'workflows.json': '{"tracker":{"provider":"local"}}', 'guardrails/a.yaml': '' },
} satisfies Setup

async function levelOf(setup: Setup, hasProject = true) {
  const folder = temporaryFolder()
  const place = (path: string, text: string, mode?: number) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text, { mode })
  }
  for (const name of setup.programs ?? []) place(`bin/${name}`, '', 0o755)
  for (const name of setup.installedLater ?? []) place(`later/${name}`, '', 0o755)
  for (const [name, text] of Object.entries(setup.files ?? {})) place(`project/.ivra/${name}`, text)
  // Written even when there are no settings. Git reads the file named by GIT_CONFIG_GLOBAL in
  // place of the user's own global configuration, so the name and e-mail of whoever runs the tests
  // stay out of the result.
  place('gitconfig', setup.gitSettings ?? '')
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'gitconfig'))
  onTestFinished(() => void vi.unstubAllEnvs())

  const connection = setup.connection ?? (await openTestDatabase())
  // Project p0 gets the folder that the request asks about, so its accounts are stored under keys
  // such as `linear:repo:p0`. Further projects get paths such as `/1`. With no projects nothing is
  // inserted, so a connection that is not open can be passed in.
  for (let id = 0; id < (setup.projects ?? 0); id++) {
    connection.run(
      'INSERT INTO repositories (id, name, directory_path) VALUES (?, ?, ?)',
      `p${id}`,
      'P',
      id === 0 ? join(folder, 'project') : `/${id}`,
    )
  }
  const registry = new ServiceRegistry()
  registerService(registry, CredentialService, {
    getCredentials: async () =>
      create(GetCredentialsResponseSchema, { credentials: { providers: setup.accounts ?? {} } }),
  })
  registerService(registry, LegalService, {
    checkLegalAgreement: async () => create(CheckLegalAgreementResponseSchema, { agreementCurrent: !!setup.agreed }),
  })
  // Only `bin` is on this PATH, so an agent installed on the real computer is not found through
  // it. The lookups below read this same object, and refreshPath changes it in place, so a lookup
  // made afterwards also sees `later`.
  const machine = { platform: process.platform, env: { PATH: join(folder, 'bin') } }
  registerCapabilityService(registry, {
    connection,
    async refreshPath() {
      machine.env.PATH += delimiter + join(folder, 'later')
    },
    programs: {
      // Git comes from the real process, because the made-up `bin` folder holds no git.
      resolveBinary: (name) => resolveBinary(name, name === 'git' ? process : machine),
      findOnPath: (name) => findOnPath(name, machine),
      readCodexLogin,
    },
  })
  // Without a project the request carries no path, which leaves both project gates closed.
  const repoPath = hasProject ? join(folder, 'project') : ''
  const request = create(GetCapabilityLevelRequestSchema, { repoPath })
  // What remains after taking out the message's type name and the level are the flags. They
  // include git details such as gitHasUserEmail, so these can turn up in `closed` too.
  const { $typeName: _, level, ...gates } = await callsOf(registry, CapabilityService).getCapabilityLevel(request)
  const open = Object.entries(gates).flatMap(([gate, isOpen]) => (isOpen ? [gate] : []))
  return { level: CapabilityLevel[level], closed: Object.keys(gates).filter((gate) => !open.includes(gate)) }
}

const workflows = (provider: string) => ({ 'workflows.json': JSON.stringify({ tracker: { provider } }) })
/**
 * Looks at the one gate and not at the level: `files` replaces both files of COMPLETE, so the
 * guardrails are gone in these setups.
 */
const hasTracker = async (provider: string, accounts: Setup['accounts'] = {}) =>
  !(await levelOf({ ...COMPLETE, accounts, files: workflows(provider) })).closed.includes('hasTracker')

// A closed gate caps the level even when later ones are open. Without an e-mail address the level
// is CODE_AGENT, though the tracker and guardrails gates are open and therefore missing from
// `closed`.
it.each<{ without: string; setup: Setup; level: string; closed: string[] }>([
  { without: 'nothing', setup: {}, level: 'GUARDRAILS', closed: [] },
  { without: 'the agreement', setup: { agreed: false }, level: 'NONE', closed: ['hasLegalAgreement'] },
  {
    without: 'an agent but Codex',
    setup: { programs: ['codex'] },
    level: 'LEGAL_AGREEMENT',
    closed: ['hasCodeAgent'],
  },
  {
    without: 'an e-mail address in git',
    setup: { programs: ['opencode'], gitSettings: '[user]\nname = Me' },
    level: 'CODE_AGENT',
    closed: ['hasGit', 'gitHasUserEmail'],
  },
  ...['[includeIf "gitdir:~/work/"]\npath = work', '[user]\nuseConfigOnly = true'].map((gitSettings) => ({
    without: `one git identity for all repositories: ${gitSettings}`,
    setup: { gitSettings },
    level: 'GUARDRAILS',
    closed: [],
  })),
  {
    without: 'an agent at the start',
    setup: { programs: [], installedLater: ['claude'] },
    level: 'GUARDRAILS',
    closed: [],
  },
  { without: 'projects', setup: { projects: 0 }, level: 'GIT', closed: ['hasRepositories'] },
  {
    without: 'a readable workflow',
    setup: { files: { 'workflows.json': '{', 'guardrails/b.yml': '' } },
    level: 'REPOSITORY',
    closed: ['hasTracker'],
  },
  {
    without: 'guardrails',
    setup: { files: { ...workflows('github'), 'guardrails/rules.YML': '', 'guardrails/notes.txt': '' } },
    level: 'TEAM',
    closed: ['hasGuardrails'],
  },
])('a setup without $without reaches $level', async ({ setup, level, closed }) => {
  // The spread is one level deep, so a case that sets `files` must name the guardrails again to
  // keep their gate open.
  expect(await levelOf({ ...COMPLETE, ...setup })).toEqual({ level, closed })
})

it("asks the trackers that need one for the project's own account, or one for all projects", async () => {
  expect(await hasTracker('jira', { jira: { token: 't' } })).toBe(true)
  // A user name alone is no account; the token decides.
  expect(await hasTracker('jira', { jira: { username: 'me' } })).toBe(false)
  expect(await hasTracker('linear', { 'linear:repo:p0': { token: 't' } })).toBe(true)
  expect(await hasTracker('linear', { 'linear:repo:other': { token: 't' } })).toBe(false)
})

it('reaches no project gate before a project is chosen, and nothing while the database is closed', async () => {
  expect(await levelOf(COMPLETE, false)).toEqual({ level: 'REPOSITORY', closed: ['hasTracker', 'hasGuardrails'] })
  // The failing project list closes all the machine gates at once, hence NONE. The tracker gate
  // stays open all the same, because the local tracker is read from the project's folder and needs
  // neither the database nor an account.
  const closed = await levelOf({ ...COMPLETE, projects: 0, connection: new DatabaseConnection() })
  expect(closed.level).toBe('NONE')
  expect(closed.closed).not.toContain('hasTracker')
})
