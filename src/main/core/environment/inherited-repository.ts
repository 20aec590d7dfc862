const VARIABLES = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_COMMON_DIR',
  'GIT_INDEX_FILE',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_PREFIX',
]

/**
 * A shell for dotfiles, a git hook or alias sets these for its own repository. Inherited, they would make every git
 * command work in that one, those of agents and terminals too.
 */
export function forgetInheritedRepository(env: NodeJS.ProcessEnv): void {
  for (const name of VARIABLES) delete env[name]
}
