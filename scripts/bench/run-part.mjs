// Started by bench.mjs with a part's file and a folder to work in; answers with the part's rows.
import { runnerImport } from 'vite'
import { at } from '../setup.mjs'

const [file, folder] = process.argv.slice(2)
process.on('disconnect', () => process.exit(1))

// Parts import the project's sources, which Node.js cannot load by itself.
const alias = { '@shared': at('src/shared'), '@main': at('src/main'), vitest: at('scripts/bench/test-hooks.mjs') }
const { module } = await runnerImport(at(`scripts/bench/${file}`), { resolve: { alias }, logLevel: 'error' })
process.send(await module.measure(folder), () => process.exit())
