import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

const source = (folder: string) => fileURLToPath(new URL(`./src/${folder}`, import.meta.url))

export default defineConfig({
  resolve: { alias: { '@shared': source('shared'), '@main': source('main'), '@ui': source('ui') } },
  test: {
    include: ['src/**/*.test.{ts,tsx}'],
    // Pages' tests name their environment in a comment at the top: `// @vitest-environment happy-dom`.
    environment: 'node',
    testTimeout: 20_000,
  },
})
