import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { temporaryFolder } from './temporary-folder'

const run = promisify(execFile)
const root = join(import.meta.dirname, '../..')

/**
 * The agent program that belongs to the installed SDK. It has 320 MB, so it is no dependency: the first test that needs
 * it fetches it from the package registry.
 */
export async function findClaudeCode(): Promise<string> {
  const sdk = join(root, 'node_modules/@anthropic-ai/claude-agent-sdk/package.json')
  const { version } = JSON.parse(readFileSync(sdk, 'utf8'))
  const name = `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}`
  const cache = join(root, '.cache/claude-code')
  const program = join(cache, version, 'node_modules', name, process.platform === 'win32' ? 'claude.exe' : 'claude')
  if (existsSync(program)) return program

  mkdirSync(cache, { recursive: true })
  const place = mkdtempSync(join(cache, 'new-'))
  await run('npm', ['install', '--prefix', place, '--no-save', `${name}@${version}`], {
    shell: process.platform === 'win32',
  })
  try {
    renameSync(place, join(cache, version))
  } catch {
    rmSync(place, { recursive: true }) // Another test has been faster.
  }
  for (const other of readdirSync(cache)) {
    if (/^\d/.test(other) && other !== version) rmSync(join(cache, other), { recursive: true })
  }
  return program
}

/** Lets agents use a scripted model, and nothing of this machine's own settings and accounts. */
export function agentEnvironment(modelUrl: string): Record<string, string> {
  return { PATH: process.env.PATH ?? '', HOME: temporaryFolder(), ...modelEnvironment(modelUrl) }
}

/** Points Claude Code at a scripted model. It gives up on a failing model after two retries. */
export function modelEnvironment(modelUrl: string): Record<string, string> {
  return {
    CLAUDE_CODE_MAX_RETRIES: '2',
    ANTHROPIC_BASE_URL: modelUrl,
    ANTHROPIC_API_KEY: 'test',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
  }
}

/** Gives Claude Code a task in a folder and waits for its last words. */
export async function runClaudeCode(cwd: string, env: Record<string, string>): Promise<string> {
  const args = ['--print', 'Begin', '--output-format', 'json', '--allowedTools', 'Bash', 'mcp__havrindel__*']
  const child = run(await findClaudeCode(), args, { cwd, env })
  child.child.stdin?.end()
  return JSON.parse((await child).stdout).result
}
