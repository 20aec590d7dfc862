/*
 * Starts a child process in a real pseudo-terminal, stops that terminal as Ctrl+S does, and lets
 * the child print far more than may wait. Signals drive the child through its steps: the first
 * makes it print, the second makes it exit.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { spawn } from '@lydell/node-pty'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'

it('goes on while its terminal is stopped, keeps a part of what it prints, and prints that before its exit', async () => {
  const isAlive = join(temporaryFolder(), 'alive')
  const program = `import { writeFileSync } from 'node:fs'
    import { runnerImport } from 'vite'
    const { module } = await runnerImport('${import.meta.dirname}/standard-streams.ts')
    module.keepPrintingFromBlocking()
    setInterval(() => {}, 1000)
    console.log('ready')
    process.once('SIGUSR2', () => {
      for (let line = 0; line < 100; line++) console.log('x'.repeat(99_998))
      setTimeout(writeFileSync, 100, '${isAlive}', '')
      process.once('SIGUSR2', () => {
        console.error('last words')
        process.exit(3)
      })
    })`
  const terminal = spawn(process.execPath, ['--input-type=module', '-e', program], {})
  let output = ''
  terminal.onData((text) => (output += text))
  const exited = new Promise((resolve) => terminal.onExit(({ exitCode }) => resolve(exitCode)))
  await expect.poll(() => output, { timeout: 20_000 }).toContain('ready')

  terminal.write('\x13') // Ctrl+S
  await sleep(100)
  process.kill(terminal.pid, 'SIGUSR2')
  // The file is written by a timer after the printing, so it appears only if the event loop still
  // runs.
  await expect.poll(() => existsSync(isAlive)).toBe(true)
  expect(output.length).toBeLessThan(100)
  terminal.write('\x11') // Ctrl+Q
  process.kill(terminal.pid, 'SIGUSR2')
  expect(await exited).toBe(3)
  expect(output).toContain('last words')
  // Each line takes 99,999 bytes. Ten make 999,990, still under the limit of 1,048,576, so an
  // eleventh is accepted; after that the rest are dropped.
  expect(output.match(/x+\r\n/g)).toHaveLength(11)
})
