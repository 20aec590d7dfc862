/*
 * Checks program lookup and the Codex login reader against real files. Each case writes small
 * files into a temporary folder, and the lookup cases pass a made-up `platform` and `env`, so most
 * of the Windows rules can be tried on another system. The path that comes back shows both which
 * candidate won and whether a wrapper was followed to its target. The login cases run a shell
 * script in place of Codex, which is why they are skipped on Windows.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { readCodexLogin } from './codex-login'
import { findOnPath, resolveBinary } from './find-program'

/**
 * Names may contain slashes, since parent folders are made first. The default mode has the execute
 * bits, without which `isProgram` would turn every file down outside Windows.
 */
function folderWith(files: Record<string, string>, mode = 0o755): string {
  const folder = temporaryFolder()
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text, { mode })
  }
  return folder
}

describe.skipIf(process.platform === 'win32')('a program on PATH', () => {
  it('is the first one that can be run', async () => {
    // `a/codex` becomes a directory, which passes the access check and is refused only for being a
    // directory. `none` is never made, so `c/codex` wins, ahead of `d/codex`.
    const folder = folderWith({ 'a/codex/readme': '', 'c/codex': '', 'c/opencode': '', 'd/codex': '' })
    // Without an execute bit this file is passed over, although its folder comes before `c`.
    writeFileSync(join(folder, 'a/opencode'), 'notes', { mode: 0o644 })
    const env = { PATH: ['none', 'a', 'c', 'd'].map((name) => join(folder, name)).join(':') }

    expect(await resolveBinary('codex', { platform: 'linux', env })).toBe(join(folder, 'c/codex'))
    expect(await findOnPath('opencode', { platform: 'linux', env })).toBe(join(folder, 'c/opencode'))
    expect(await findOnPath('opencode', { platform: 'linux', env: { PATH: join(folder, 'd') } })).toBeUndefined()
    await expect(resolveBinary('claude', { platform: 'linux', env })).rejects.toThrow('Binary not found: claude')
  })

  it('is never taken from the directory that the application runs in', async () => {
    // The first expectation proves that the file exists under the current directory. The second
    // would find it too if relative entries counted, but `.::` splits into `.` and two empty
    // entries, none of them absolute.
    const name = 'node_modules/.bin/biome'
    expect(await findOnPath(name, { platform: 'linux', env: { PATH: process.cwd() } })).toBeDefined()
    expect(await findOnPath(name, { platform: 'linux', env: { PATH: '.::' } })).toBeUndefined()
  })
})

describe('on Windows', () => {
  // Names `node.exe` ahead of the script, so the search for the target has to get past it to the
  // `.mjs` file.
  const findNode = '@ECHO off\r\nIF EXIST "%dp0%\\node.exe" (\r\n  SET "_prog=%dp0%\\node.exe"\r\n)\r\n'
  const wrapper = `${findNode}"%_prog%"  "%dp0%\\node_modules\\opencode-ai\\bin\\opencode.mjs" %*\r\n`
  const programWrapper = '@ECHO off\r\n"%dp0%\\node_modules\\opencode-ai\\bin\\opencode.exe"   %*\r\n'

  it.each<{ name: string; files: Record<string, string>; found: string }>([
    { name: 'a program', files: { 'b/opencode.exe': '' }, found: 'b/opencode.exe' },
    {
      name: 'a wrapper, not the shell script',
      files: { 'a/opencode': '', 'b/opencode.cmd': '' },
      found: 'b/opencode.cmd',
    },
    {
      name: 'the script behind a wrapper',
      files: { 'a/opencode': '', 'b/opencode.cmd': wrapper },
      found: 'b\\node_modules\\opencode-ai\\bin\\opencode.mjs',
    },
    {
      name: 'the program behind a wrapper',
      files: { 'b/opencode.cmd': programWrapper },
      found: 'b\\node_modules\\opencode-ai\\bin\\opencode.exe',
    },
    { name: 'whatever else there is', files: { 'b/opencode': '' }, found: 'b/opencode' },
  ])('finds $name', async ({ files, found }) => {
    const folder = folderWith(files)
    // Folder `a` comes first, yet `b/opencode.cmd` beats `a/opencode`: `.cmd` and `.exe` are tried
    // in all folders before names without an extension.
    const machine = { platform: 'win32', env: { PATH: `${folder}/a;${folder}/b` } } as const
    // A target read from a wrapper has backslashes throughout, even in the folder's part, while a
    // path found directly keeps the separators of `join`.
    const expected = found.includes('\\') ? `${folder}/${found}`.replaceAll('/', '\\') : join(folder, found)
    expect(await findOnPath('opencode', machine)).toBe(expected)
    expect(await resolveBinary('opencode', machine)).toBe(expected)
  })

  it.skipIf(process.platform === 'win32')('looks further for programs installed since the start', async () => {
    const folder = folderWith({ 'new/claude.exe': '', 'roaming/npm/codex.cmd': '' })
    writeFileSync(join(folder, 'reg'), `#!/bin/sh\necho '    Path    REG_SZ    ${folder}/new'`, { mode: 0o755 })
    // The stand-in for `reg` is started here, so it must be found by this system's rules.
    const machine = { platform: 'win32', env: { PATH: `${folder}:`, APPDATA: join(folder, 'roaming') } } as const

    // Split at `;`, PATH is a single folder whose name ends in a colon. It does not exist, so the
    // result can only come from the path that `reg` prints.
    expect(await resolveBinary('claude', machine)).toBe(join(folder, 'new/claude.exe'))
    expect(await resolveBinary('codex', machine)).toBe(join(folder, 'roaming/npm/codex.cmd'))
    // The npm folder belongs to the wider search of `resolveBinary`, not to PATH.
    expect(await findOnPath('codex', machine)).toBeUndefined()
    await expect(resolveBinary('opencode', machine)).rejects.toThrow('Binary not found: opencode')
  })
})

describe.skipIf(process.platform === 'win32')('the login of Codex', () => {
  it.each([
    { prints: 'WARNING: no PATH aliases\nLogged in using ChatGPT', exits: 0, login: 'chatgpt' },
    { prints: 'API key configured - sk-***', exits: 0, login: 'apikey' },
    { prints: 'Logged in using an API key - sk-***', exits: 0, login: 'apikey' },
    { prints: 'Not logged in', exits: 1, login: 'none' },
  ])('is read from "$prints"', async ({ prints, exits, login }) => {
    // Other arguments end in exit code 2 with no output. The text goes to stderr, so a reader of
    // stdout alone would miss it.
    const script = `#!/bin/sh\n[ "$*" = "login status" ] || exit 2\necho "${prints}" >&2; exit ${exits}`
    expect(await readCodexLogin(join(folderWith({ codex: script }), 'codex'))).toBe(login)
  })

  it('is not waited for without end', async () => {
    // The script would report a login after 30 seconds, so `none` shows that the reader gave up
    // earlier.
    const codex = join(folderWith({ codex: '#!/bin/sh\nsleep 30; echo Logged in' }), 'codex')
    expect(await readCodexLogin(codex)).toBe('none')
  })
})
