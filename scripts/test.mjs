import { setUp } from './setup.mjs'

await setUp('packages', 'schema', 'programs', 'main', 'pages')

// In this very process, so that signals reach the test runner and its exit code is ours.
process.argv.splice(2, 0, 'run')
await import('../node_modules/vitest/vitest.mjs')
