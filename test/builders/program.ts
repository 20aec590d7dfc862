import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { findClaudeCode, modelEnvironment } from './claude-code'
import { processesWith } from './processes'
import { temporaryFolder } from './temporary-folder'

export const ENTRY = join(import.meta.dirname, '../../dist/main/entry.mjs')

export interface Place {
  dataDir: string
  /** Credentials and git's identity lie here. */
  home: string
  /** Added to the program's environment. */
  env?: Record<string, string>
}

export function createPlace(): Place {
  const folder = temporaryFolder()
  const place = { dataDir: join(folder, 'data'), home: join(folder, 'home') }
  onTestFinished(async () => {
    // The browser of a killed program ends by itself, and writes into the folder until then.
    while (processesWith(folder).length > 0) await new Promise((resolve) => setTimeout(resolve, 20))
  })
  mkdirSync(place.home)
  return place
}

/** Installs the coding agent and the git identity without which Ivra adds no project. */
export function installAgentAndIdentity({ home }: Place): void {
  mkdirSync(join(home, 'bin'), { recursive: true })
  // It may be a link to the real program, which must not be overwritten.
  rmSync(join(home, 'bin', 'claude'), { force: true })
  writeFileSync(join(home, 'bin', 'claude'), '#!/bin/sh\n', { mode: 0o755 })
  const settings = `[include]\n  path = ${join(import.meta.dirname, 'users-gitconfig')}\n`
  // Like users who have another address at work. The tests' projects are in this folder.
  const identity = `[includeIf "gitdir:${realpathSync(tmpdir())}/"]\n  path = identity\n`
  writeFileSync(join(home, '.gitconfig'), settings + identity)
  writeFileSync(join(home, 'identity'), '[user]\n  name = Ada\n  email = ada@example.com\n')
}

/** Like `installAgentAndIdentity`, with the real Claude Code, which talks to the scripted model at `modelUrl`. */
export async function installClaudeCode(place: Place, modelUrl: string): Promise<void> {
  const program = join(place.home, 'bin', 'claude')
  installAgentAndIdentity(place)
  rmSync(program)
  symlinkSync(await findClaudeCode(), program)
  place.env = { ...place.env, ...modelEnvironment(modelUrl) }
}

/** The environment of a program at this place, without this machine's own accounts and settings for agents. */
export function environmentOf({ home, env }: Place): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(
    ([name]) => !/^(CLAUDE|ANTHROPIC|OPENCODE|CODEX|OPENAI|XDG_(DATA|CONFIG|CACHE|STATE)_HOME)/.test(name),
  )
  return {
    ...Object.fromEntries(inherited),
    HOME: home,
    // The login shell would put this machine's own programs in front.
    SHELL: '/bin/false',
    PATH: [join(home, 'bin'), process.env.PATH].join(delimiter),
    ...env,
  }
}

/** Runs the built program in the real browser, and ends it with the test. */
export async function startProgram(place: Place) {
  const { dataDir } = place
  const portFile = join(dataDir, 'desktop', 'profile', 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const program = spawn(process.execPath, [ENTRY, '--data-dir', dataDir, '--remote-debugging-port=0'], {
    env: environmentOf(place),
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [program.stdout, program.stderr]) stream.on('data', (text) => (output += text))
  // Not "exit", after which the last of the output may still come.
  const exited = once(program, 'close').then(([code, signal]) => code ?? signal)
  onTestFinished(async () => {
    program.kill('SIGKILL')
    await exited
  })

  let browser: Browser | undefined
  async function connect(): Promise<Browser> {
    for (;;) {
      const port = existsSync(portFile) && /^(\d+)\n/.exec(readFileSync(portFile, 'utf8'))?.[1]
      // The browser of a program that was killed before this one may still write its port, and ends then.
      const connected = port && (await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined))
      if (connected) return connected
      await soon(program, () => output)
    }
  }
  return {
    program,
    exited,
    output: () => output,
    startupLog: () => readFileSync(join(dataDir, 'logs', 'startup.log'), 'utf8'),
    /** The window whose route begins so. */
    async window(route: string): Promise<Page> {
      for (;;) {
        if (!browser?.isConnected()) browser = await connect()
        const pages = browser.contexts().flatMap((context) => context.pages())
        const page = pages.find((candidate) => new URL(candidate.url()).hash.startsWith(`#${route}`))
        if (page && (await hasBridge(page))) return page
        await soon(program, () => output)
      }
    },
  }
}

/** A page's address is there before its code has run. */
function hasBridge(page: Page): Promise<boolean> {
  return page.evaluate(() => 'WindowBridge' in globalThis).catch(() => false)
}

async function soon(program: ChildProcess, output: () => string): Promise<void> {
  if (program.exitCode !== null || program.signalCode) throw new Error(`The program has ended:\n${output()}`)
  await new Promise((resolve) => setTimeout(resolve, 20))
}
