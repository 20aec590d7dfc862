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

/** OpenCode cannot start without such a program: it imports plug-ins even when it is told to ignore the configuration. */
export function isNeededByOpenCode({ kind, name, file }: ProjectProgram): boolean {
  const isIgnored = kind === 'server' || (name.startsWith('OpenCode: ') && name !== 'OpenCode: plugins')
  return isOfOpenCode(file) && !isIgnored
}

/** Claude Code reads skills, too, but runs nothing in them by itself. */
export const isOfOpenCode = (file: string) => /^\.?opencode[./]|^\.(claude|agents)\/skills\b/.test(file)
