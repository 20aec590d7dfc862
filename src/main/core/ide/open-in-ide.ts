import { spawn } from 'node:child_process'
import { access, constants } from 'node:fs/promises'
import { isAbsolute, resolve, win32 } from 'node:path'
import type { OpenInIdeResult } from '@shared/window-bridge/groups/files'
import type { DatabaseConnection } from '../database/connection'
import { resolveDefaultShell } from '../environment/default-shell'
import { runProgram } from '../environment/run-program'
import { logger } from '../logging/logger'

interface Shell {
  args: string[]
  lookUp: string
  quote(path: string): string
  /** Makes one argument of a command that may begin with a quoted path. */
  toArgument(command: string): string
  /** Node's own quoting of arguments would break the quoted path. */
  windowsVerbatimArguments?: true
}

const POSIX: Shell = {
  args: ['-ilc'],
  lookUp: 'which',
  quote: (path) => `"${path.replace(/[\\"$`]/g, '\\$&')}"`,
  toArgument: (command) => command,
}

const POWERSHELL: Shell = {
  args: ['-Command'],
  // PowerShell's own `where` is an alias that always succeeds.
  lookUp: process.platform === 'win32' ? 'where.exe' : 'which',
  // It also ends a string at typographic quotes.
  quote: (path) => `'${path.replace(/['‘’‚‛]/g, '$&$&')}'`,
  toArgument: (command) => `& ${command}`,
}

const SHELLS = new Map<string, Shell>([
  ['powershell', POWERSHELL],
  ['pwsh', { ...POWERSHELL, args: ['-Login', '-Command'] }],
  [
    'cmd',
    {
      args: ['/S', '/C'],
      lookUp: 'where',
      quote: (path) => `"${path.replaceAll('"', '')}"`,
      toArgument: (command) => `"${command}"`,
      windowsVerbatimArguments: true,
    },
  ],
])

const LOOK_UP_TIME_LIMIT_MS = 10_000

/** The command template of an IDE configuration, else of the default one; empty when there is none. */
export function resolveIdeCommand(connection: DatabaseConnection, id = ''): string {
  const sql = 'SELECT command FROM ide_configurations WHERE id = ? OR is_default = 1 ORDER BY id = ? DESC'
  return connection.queryOne<{ command: string }>(sql, id, id)?.command ?? ''
}

/** Runs a template such as "code {path}" in the user's login shell, which knows their PATH. The IDE outlives Ivra. */
export async function openInIde(path: string, template: string): Promise<OpenInIdeResult> {
  const cliName = programOf(template)
  if (!cliName) {
    const reason = template ? `Could not extract CLI name from template: ${template}` : 'No command template provided'
    logger.warn('ide', 'open', reason)
    return { ok: false, error: 'no_ide_configured' }
  }
  logger.info('ide', 'open', `Opening in IDE: cli=${cliName}, template=${template}, path=${path}`)

  const program = resolveDefaultShell()
  const shell = SHELLS.get(win32.basename(program.toLowerCase(), '.exe')) ?? POSIX
  const { args, quote, toArgument, windowsVerbatimArguments } = shell
  const isAvailable = isAbsolute(cliName) ? await canBeRun(cliName) : await isOnPath(cliName, program, shell)
  if (!isAvailable) return { ok: false, error: 'cli_not_found', cliName }

  // Quotes that the template has around the placeholder would cancel ours.
  const command = template.replace(/(["']?)\{path\}\1/, () => quote(resolve(path)))
  logger.info('ide', 'open', `Spawning: ${program} ${args.join(' ')} ${command}`)
  const options = { windowsVerbatimArguments, windowsHide: true, detached: true, stdio: 'ignore' } as const
  spawn(program, [...args, toArgument(command)], options)
    .on('error', (error) => logger.error('ide', 'open', `${program} could not be started`, error))
    .unref()
  return { ok: true }
}

/** The first word of a template. A path with blanks stands in quotes. */
function programOf(template: string): string | undefined {
  const [, , quoted, plain] = /^(?:(["'])(.+?)\1|(\S+))/.exec(template) ?? []
  return quoted ?? plain
}

function canBeRun(path: string): Promise<boolean> {
  return access(path, constants.X_OK).then(
    () => true,
    () => false,
  )
}

async function isOnPath(cliName: string, program: string, shell: Shell): Promise<boolean> {
  const { args, lookUp, toArgument, windowsVerbatimArguments } = shell
  logger.info('ide', 'cli-check', `Checking CLI: ${program} ${args.join(' ')} ${lookUp} ${cliName}`)
  const { error, stdout } = await runProgram({
    program,
    args: [...args, toArgument(`${lookUp} ${cliName}`)],
    options: { windowsVerbatimArguments, windowsHide: true, env: process.env, timeout: LOOK_UP_TIME_LIMIT_MS },
  })
  if (error) {
    logger.warn('ide', 'cli-check', `CLI lookup failed: ${lookUp} ${cliName} — ${error.message}`)
    logger.warn('ide', 'cli-check', `Current PATH: ${process.env.PATH}`)
    return false
  }
  logger.info('ide', 'cli-check', `CLI found: ${cliName} → ${stdout.trim()}`)
  return true
}
