import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { fetchAgent } from '../../scripts/fetch-agents.mjs'
import { executable } from './executable'
import { temporaryFolder } from './temporary-folder'

const run = promisify(execFile)

/** The agent program that belongs to the installed SDK. */
export async function findClaudeCode(): Promise<string> {
  return join(await fetchAgent('claude-code'), executable('claude'))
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
