import type { AnsweredProgram } from '@shared/project-programs'
import { createStore } from '@ui/shell'

interface ProjectPrograms {
  projectId: string
  /** Programs and settings that agents take from the files of the project and its worktrees. */
  programs: AnsweredProgram[]
  /** The programs that the open dialog asks about; empty while it is closed. */
  asked: AnsweredProgram[]
}

export const useProjectPrograms = createStore<ProjectPrograms>(() => ({ projectId: '', programs: [], asked: [] }))

export const selectUnansweredPrograms = ({ programs }: ProjectPrograms) =>
  programs.filter(({ isAllowed }) => isAllowed === undefined)

/** Asks about an opened project's programs, and notices when an agent's branch brings others. Returns its stop. */
export function followProjectPrograms(projectId: string): () => void {
  useProjectPrograms.setState({ projectId, programs: [], asked: [] })
  const opened = load(projectId)
    .then(() => askAbout(selectUnansweredPrograms(useProjectPrograms.getState())))
    .catch(() => {}) // Agents start without the programs.
  return WindowBridge.programs.onUnanswered((id) => {
    if (id === projectId) void opened.then(() => load(projectId)).catch(() => {})
  })
}

export const askAbout = (asked: AnsweredProgram[]) => useProjectPrograms.setState({ asked })

/** Answers for what the dialog shows. It applies to agents that start from now on. */
export async function answerPrograms(isAllowed: boolean): Promise<void> {
  const { projectId, asked } = useProjectPrograms.getState()
  const ids = asked.map(({ id }) => id)
  askAbout([])
  await WindowBridge.programs.answer(projectId, ids, isAllowed)
  await load(projectId)
}

async function load(projectId: string): Promise<void> {
  const programs = await WindowBridge.programs.list(projectId)
  if (useProjectPrograms.getState().projectId === projectId) useProjectPrograms.setState({ programs })
}
