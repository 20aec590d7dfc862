import type { AnsweredProgram } from '../../project-programs'
import { request, subscription } from '../member'

export const programMembers = {
  /** The programs and settings that agents would take from the project's files, with the user's answers. */
  'programs.list': request<[projectId: string], AnsweredProgram[]>(),
  'programs.answer': request<[projectId: string, ids: string[], isAllowed: boolean]>(),
  /** An agent was started without programs that the user has not been asked about. */
  'programs.onUnanswered': subscription<[projectId: string]>(),
}
