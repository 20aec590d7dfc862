import { setUp } from './setup.mjs'

await setUp('packages', 'schema', 'programs', 'main', 'pages')

// The projects have limits of their own, which Vitest prefers to the command line's, but not to this variable.
const [, limit] = process.argv.join(' ').match(/ --max-?workers[= ](\d+)(?= |$)/i) ?? []
if (limit) process.env.VITEST_MAX_WORKERS = limit

// In this very process, so that signals reach the test runner and its exit code is ours.
process.argv.splice(2, 0, 'run')
await import('../node_modules/vitest/vitest.mjs')
