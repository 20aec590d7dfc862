/** Something that agents run or use because one of the project's own files says so. */
export interface ProjectProgram {
  /** Derived from the content, so it is the same in every worktree and changes with the content. */
  id: string
  kind: 'program' | 'server' | 'variable' | 'setting'
  /** The event that runs a program, such as a hook's; for the other kinds their own name. */
  name: string
  /** The command, address or value. */
  text: string
  /** Relative to the project. */
  file: string
}

export interface AnsweredProgram extends ProjectProgram {
  /** Missing until the user has answered. */
  isAllowed?: boolean
}
