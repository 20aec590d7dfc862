import { setUp } from './setup.mjs'

await setUp('packages', 'schema', 'programs', 'main', 'pages')

// In this very process, so that signals reach the program and its exit code is ours.
await import('../dist/main/entry.mjs')
