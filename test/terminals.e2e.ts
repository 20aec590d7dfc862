import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { processesWith } from './builders/processes'
import { installClaudeCode, startProgram } from './builders/program'
import { reload, terminalOf } from './builders/terminal'

const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 30_000 })

/** A window with a chat tab, whose user's shell is bash. */
async function openChat(projects = ['shop']) {
  const place = await createPlaceWithProjects(projects)
  const model = await startModelServer(function* () {
    yield* []
    return 'Hello'
  })
  await installClaudeCode(place, model.url)
  const { home } = place
  writeFileSync(join(home, '.bashrc'), `PS1='\\W $ '\n`)
  writeFileSync(join(home, '.bash_profile'), `PATH="$HOME/bin:$PATH"\n`)
  for (const opener of ['xdg-open', 'open']) {
    writeFileSync(join(home, 'bin', opener), '#!/bin/sh\necho "$1" > ~/opened\n', { mode: 0o755 })
  }
  writeFileSync(join(home, 'server'), 'echo "serving $1"; while sleep 0.2; do :; done')
  const program = await startProgram({ ...place, env: { ...place.env, SHELL: '/bin/bash' } })
  const page = await program.window('/repository/shop')
  await page.getByRole('textbox', { name: 'Task' }).fill('Hi')
  await page.keyboard.press('Enter')
  await page.getByTestId('chat-messages').getByText('Hello').waitFor()

  const terminal = terminalOf(page)
  return {
    ...{ program, page, home, terminal },
    row: (name: string) => page.getByRole('navigation').getByRole('button', { name, exact: true }),
    servers: () => processesWith(`${home}/server`).length,
    async openShell() {
      await page.getByRole('button', { name: 'Open a shell in this worktree' }).click()
      await terminal.shows(/^\S+ \$\s*$/)
    },
  }
}

it('runs a real shell, which survives a reload and ends with its sub-tab and with the program', async () => {
  const { program, page, home, terminal, row, servers, openShell } = await openChat()
  await page.setViewportSize({ width: 2000, height: 800 })
  await openShell()
  await page.keyboard.type('echo $((6 * 7)) é\n')
  await terminal.shows(/^42 é/m)

  const columns = async () => Number([...(await terminal.text()).matchAll(/^size \d+ (\d+)/gm)].at(-1)?.[1])
  await terminal.enter('echo size $(stty size)')
  await eventually(columns).toBeGreaterThan(80)
  const wide = await columns()
  await page.setViewportSize({ width: 1600, height: 700 })
  await eventually(() => terminal.enter('echo size $(stty size)').then(columns)).toBeLessThan(wide)

  await terminal.enter(String.raw`clear; printf '\e[31mfail%s\e[0m\nhttps://example.com/%s\n' ed docs`)
  const colorOf = (text: string) => terminal.pane.getByText(text).evaluate((span) => getComputedStyle(span).color)
  const [red = 0, green = 0] = (await colorOf('failed')).match(/\d+/g)?.map(Number) ?? []
  expect(red).toBeGreaterThan(green * 1.5)
  // The terminal may draw a line's text anew before the mouse is there, but keeps the line's element.
  const lineWith = (text: string) => terminal.pane.locator('.xterm-rows > div').filter({ hasText: text })
  const atStart = { force: true, position: { x: 20, y: 5 } }
  await lineWith('https://example.com/docs').hover(atStart)
  await terminal.pane.locator('.xterm-cursor-pointer').click({ trial: true, force: true })
  await lineWith('https://example.com/docs').click(atStart)
  const opened = join(home, 'opened')
  await eventually(() => existsSync(opened) && readFileSync(opened, 'utf8')).toBe('https://example.com/docs\n')

  await lineWith('failed').dblclick(atStart)
  await page.keyboard.press('Control+Shift+C')
  await eventually(() => page.evaluate(() => navigator.clipboard.readText())).toBe('failed')
  await page.keyboard.type('echo it ')
  await page.keyboard.press('Control+Shift+V')
  await terminal.shows('echo it failed')
  await page.keyboard.press('Enter')
  // With its prompt, the shell says that it can tell pasted text from typed text.
  await terminal.shows(/^it failed\n+\S+ \$$/m)
  await page.evaluate(() => navigator.clipboard.writeText('echo out\x1b[201~; echo\nside'))
  await page.keyboard.press('Control+Shift+V')
  await terminal.shows(/echo out\[201~; echo\s+side$/)
  // Discards the line. After Control+C, a busy shell would drop what is typed next.
  await page.keyboard.press('Control+u')

  // Claude Code copies in this way, and follows the colour scheme.
  await terminal.enter(String.raw`printf '\e]52;c;w7x0ZQ==\a'`)
  await eventually(() => page.evaluate(() => navigator.clipboard.readText())).toBe('üte')
  await terminal.enter(String.raw`printf 'ask%s\e[?2031h' ing; read -rsd n report; printf '\e[?2031l%q\n' "$report"`)
  await terminal.shows('asking')
  await page.emulateMedia({ colorScheme: 'dark' })
  await terminal.shows(/\[\?997;1'/)

  // A full-screen program that has asked the terminal for its attributes, and has read the answer.
  const fullScreen = String.raw`printf '\e[?1049h\e[2J\e[c'; read -rs -d c; printf '\e[9;9Hfull%s' screen; read -rsn1 key; printf '\e[?1049l'; echo "got $key"`
  await terminal.enter(fullScreen)
  await terminal.shows(/^\n{8} {8}fullscreen$/)
  await reload(page)
  await row('Terminal 1').click()
  await terminal.shows(/^\s+fullscreen\s*$/)
  await page.keyboard.press('q')
  await terminal.shows(/^it failed.*^got q/ms)

  // Far more than flow control lets through unacknowledged.
  await terminal.enter('seq 600000; echo end$?')
  await terminal.shows(/^600000\s+end0/m)

  await terminal.enter(`sh ${home}/server back & sh ${home}/server front`)
  await eventually(servers).toBeGreaterThanOrEqual(2)
  await page.getByRole('button', { name: 'Close session' }).click()
  await page.getByRole('dialog').getByRole('button').last().click()
  await eventually(servers).toBe(0)

  await openShell()
  await terminal.enter(`sh ${home}/server back & sh ${home}/server front`)
  await eventually(servers).toBeGreaterThanOrEqual(2)
  program.program.kill('SIGKILL')
  await eventually(servers).toBe(0)
}, 240_000)

it('creates a run configuration, runs it, and leaves no process when its window is closed', async () => {
  const { program, page, home, terminal, row, servers } = await openChat(['shop', 'blog'])
  await page.getByRole('button', { name: 'Select run configuration' }).click()
  await page.getByRole('menuitem', { name: 'Create Configuration...' }).click()
  const dialog = page.getByRole('dialog')
  const field = (name: string) => dialog.getByRole('textbox', { name, exact: true }).last()
  await field('Configuration Name').fill('Shop')
  const commands = [`trap '' HUP; sh ${home}/server stubborn`, `sh ${home}/server "it's web"`]
  for (const [index, command] of commands.entries()) {
    if (index > 0) await dialog.getByRole('button', { name: 'Add Command' }).click()
    expect(await dialog.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true)
    await field('Name').fill(`Server ${index}`)
    await field('Command').fill(command)
  }
  await page.keyboard.press('Enter')
  await dialog.getByRole('button', { name: 'Shop' }).waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Run', exact: true }).click()
  await terminal.shows("serving it's web")
  await page.keyboard.press('Control+c')
  await page.locator('[data-dimmed]').waitFor()
  await eventually(() => processesWith("server it's web")).toEqual([])
  await row('Shop').click()
  await terminal.shows('serving stubborn')
  await row('Shop 2').click()
  await terminal.shows("serving it's web")
  expect(await terminal.pane.getAttribute('data-dimmed')).toBe('true')

  await page.evaluate(() => WindowBridge.windowControls.close())
  const confirm = page
    .getByRole('dialog')
    .getByRole('button', { name: /^Close/ })
    .last()
  await Promise.all([page.waitForEvent('close'), confirm.click({ noWaitAfter: true })])
  await eventually(servers).toBe(0)
  expect(program.program.exitCode).toBeNull()
}, 240_000)
