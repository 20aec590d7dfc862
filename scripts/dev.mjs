// Runs Ivra from its sources: changed pages are replaced in the open windows, and a change of the main process builds
// and starts it anew.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { at, setUp } from './setup.mjs'

await setUp('packages', 'schema', 'programs', 'main')
const { build, createServer } = await import('vite')

const outDir = at('dist/dev')
rmSync(outDir, { recursive: true, force: true })

const pages = await createServer({ configFile: at('vite.ui.config.ts') })
await pages.listen()
const [address] = pages.resolvedUrls.local
console.log(`Pages at ${address}`)

const watcher = await build({
  configFile: at('vite.main.config.ts'),
  mode: 'development',
  logLevel: 'warn',
  build: { outDir, sourcemap: true, watch: {} },
})

let program
let ending = false
let starting = Promise.resolve()
watcher.on('event', ({ code }) => {
  if (code === 'BUNDLE_END') starting = starting.then(restart)
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end)

function end() {
  ending = true
  // Between two programs nothing else would end.
  if (!program?.kill('SIGTERM')) process.exit()
}

async function restart() {
  if (program) {
    const ended = once(program.removeAllListeners('exit'), 'exit')
    program.kill('SIGTERM')
    await ended
    if (ending) process.exit()
  }
  program = spawn(process.execPath, ['--enable-source-maps', `${outDir}/entry.mjs`, ...process.argv.slice(2)], {
    env: { ...process.env, NODE_ENV: 'development', IVRA_DEV_SERVER: address },
    stdio: 'inherit',
  })
  // The user has quit, or the program has failed: a change of a source would bring it back, so end here.
  program.on('exit', (code) => process.exit(code ?? 1))
}
