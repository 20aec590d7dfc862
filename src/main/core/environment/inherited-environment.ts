import { readFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'

const REPOSITORY_VARIABLES = [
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
  for (const name of REPOSITORY_VARIABLES) delete env[name]
}

/**
 * `npm start` passes on the settings and programs of Ivra's own folder. In the user's projects, agents and terminals would
 * install packages by these settings, which also change what npm writes into lock files.
 */
export function forgetNpmStart(env: NodeJS.ProcessEnv): void {
  const { npm_package_json: packageFile } = env
  if (!packageFile) return
  const folder = dirname(packageFile)
  const settings = readSettingNames(join(folder, '.npmrc')).map((name) => `npm_config_${name.replaceAll('-', '_')}`)
  // nvm refuses to choose a version of Node while a prefix is set.
  const isOfScript = (name: string) =>
    /^(npm_(package|lifecycle)_.*|npm_(command|execpath|node_execpath)|npm_config_((local|global)_)?prefix|INIT_CWD)$/.test(
      name,
    )
  for (const name of Object.keys(env)) if (isOfScript(name) || settings.includes(name)) delete env[name]
  // npm's default, which git would prefer to its own. The login shell knows whether the user has chosen it.
  if (env.EDITOR === 'vi') delete env.EDITOR

  const programs = join(folder, 'node_modules', '.bin')
  env.PATH = env.PATH?.split(delimiter)
    .filter((entry) => entry !== programs)
    .join(delimiter)
}

function readSettingNames(file: string): string[] {
  try {
    return Array.from(readFileSync(file, 'utf8').matchAll(/^\s*([\w-]+)\s*=/gm), ([, name = '']) => name)
  } catch {
    return []
  }
}
