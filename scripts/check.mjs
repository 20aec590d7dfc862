// Checks the types of every folder, and lint and format of all files, side by side.
import { spawn } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { at, setUp } from './setup.mjs'

await setUp('packages', 'schema')

const projects = ['test', ...readdirSync(at('src')).map((folder) => `src/${folder}`)].filter(
  (folder) => existsSync(at(`${folder}/tsconfig.json`)) && holdsSources(folder),
)
const passed = await Promise.all([
  ...projects.map((folder) => check(`types in ${folder}`, 'node_modules/typescript/bin/tsc', '-p', folder)),
  check('lint and format', 'node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'),
  check('direction of imports', 'scripts/check-floors.mjs'),
  check('colours from the theme', 'scripts/check-colors.mjs'),
  check('names in the benchmarks', 'scripts/check-bench.mjs'),
])
process.exitCode = passed.every(Boolean) ? 0 : 1

function holdsSources(folder) {
  return readdirSync(at(folder), { recursive: true }).some((file) => /\.tsx?$/.test(file))
}

/** Prints what a check says when it has ended, so that the checks' texts don't mix. */
function check(name, program, ...args) {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [program, ...args], {
      cwd: at('.'),
      env: { ...process.env, FORCE_COLOR: process.stdout.isTTY ? '1' : '0' },
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text))
    child.on('error', reject)
    child.on('close', (code) => {
      console.log(code === 0 ? `✓ ${name}` : `✗ ${name}\n${output}`)
      resolve(code === 0)
    })
  })
}
