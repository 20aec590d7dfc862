// Checks that the functions, calls and bridge members that the benchmarks use exist. TypeScript's other complaints about
// plain JavaScript do not count.
import { spawnSync } from 'node:child_process'
import { at } from './setup.mjs'

const { stdout, status } = spawnSync(process.execPath, ['node_modules/typescript/bin/tsc', '-p', 'scripts/bench'], {
  cwd: at('.'),
  encoding: 'utf8',
})
const MISSING_NAME = /error TS(2305|2307|2551|2614|2724|2339: .* on type '(WindowBridge'|\{)).*/
const hasFailed = status === null || /^error/m.test(stdout)
const violations = stdout.split('\n').filter((line) => line.startsWith('scripts/bench/') && MISSING_NAME.test(line))
for (const violation of hasFailed ? [stdout] : violations) console.log(violation)
process.exitCode = hasFailed || violations.length > 0 ? 1 : 0
