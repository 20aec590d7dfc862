import type { DatabaseConnection } from '@main/core/database/connection'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { AgentRuntime } from '@shared/agent-sessions'
import { type AnsweredProgram, isOfOpenCode, type ProjectProgram } from '@shared/project-programs'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { listAppState, setAppState } from '../records/app-state'
import { findProject } from '../records/repository-record'
import { readProjectPrograms } from './project-programs'

interface ProgramNeeds {
  endpoint: WindowEndpoint
  connection: DatabaseConnection
  resourcesPath: string
  /** Whether OpenCode is installed on this machine. */
  hasOpenCode(): Promise<boolean>
}

export interface ProgramAnswers {
  /**
   * Lists the programs in the files of a project's directory or worktree that this agent would take up and the user has
   * not allowed. If the user has not been asked about one of them, the windows are told.
   */
  findForbidden(projectId: string, directory: string, runtime: AgentRuntime): Promise<ProjectProgram[]>
}

/** Whether an agent starts the programs in the files of OpenCode (see `isOfOpenCode`), or those in the files of Claude Code. */
const READS_OPENCODE_FILES: Record<AgentRuntime, boolean> = { claude: false, opencode: true, codex: false }

const ALLOWED = 'allowed'
const keyOf = (projectId: string, programId: string) => `program:${projectId}:${programId}`

/** Remembers what a project's files may run, by content: a clone, a pull or another branch can bring new programs. */
export function createProgramAnswers(needs: ProgramNeeds): ProgramAnswers {
  const { endpoint, connection, resourcesPath, hasOpenCode } = needs
  /** Programs found in worktrees when agents started there, by project. The project's directory may have others. */
  const seenInWorktrees = new Map<string, ProjectProgram[]>()

  async function read(projectId: string, withOpenCode: boolean, directory?: string): Promise<ProjectProgram[]> {
    const project = findProject(connection, projectId)?.directory_path
    if (!project) return []
    return readProjectPrograms({ directory: directory ?? project, project, resourcesPath, withOpenCode })
  }

  function withAnswers(projectId: string, programs: ProjectProgram[]): AnsweredProgram[] {
    const answers = new Map(listAppState(connection, keyOf(projectId, '')).map(({ key, value }) => [key, value]))
    return programs.map((program) => {
      const answer = answers.get(keyOf(projectId, program.id))
      return { ...program, isAllowed: answer === undefined ? undefined : answer === ALLOWED }
    })
  }

  endpoint.handle('programs.list', async (_window, projectId) => {
    const isInSandbox = findProject(connection, projectId)?.runtime_target === RuntimeTarget.DOCKER_SANDBOX
    const mayStartOpenCode = isInSandbox || (await hasOpenCode())
    const ofProject = await read(projectId, mayStartOpenCode)
    return withAnswers(projectId, withoutCopies([...ofProject, ...(seenInWorktrees.get(projectId) ?? [])]))
  })
  endpoint.handle('programs.answer', (_window, projectId, ids, isAllowed) => {
    for (const id of ids) setAppState(connection, keyOf(projectId, id), isAllowed ? ALLOWED : 'refused')
  })

  return {
    async findForbidden(projectId, directory, runtime) {
      const withOpenCode = READS_OPENCODE_FILES[runtime]
      const programs = withAnswers(projectId, await read(projectId, withOpenCode, directory))
      const forbidden = programs.filter(({ file, isAllowed }) => !isAllowed && isOfOpenCode(file) === withOpenCode)
      seenInWorktrees.set(projectId, withoutCopies([...(seenInWorktrees.get(projectId) ?? []), ...forbidden]))
      if (forbidden.some(({ isAllowed }) => isAllowed === undefined)) {
        endpoint.broadcast('programs.onUnanswered', projectId)
      }
      return forbidden
    },
  }
}

const withoutCopies = (programs: ProjectProgram[]) => [
  ...new Map(programs.map((program) => [program.id, program])).values(),
]
