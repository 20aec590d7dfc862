import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

/** Begins with the tests that take minutes, so that the others run beside them. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes('interrupted-runs')
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))]
  }
}

const unitTests = {
  // Pages' tests name their environment in a comment at the top: `// @vitest-environment happy-dom`.
  environment: 'node',
  setupFiles: ['test/builders/set-up-page.ts'],
  testTimeout: 20_000,
  // Most wait for git and other programs, which need the remaining cores: more at a time take as long, each later.
  maxWorkers: '60%',
}

const PAGES_PACKAGES = [
  ...['react', 'react/jsx-runtime', 'react/jsx-dev-runtime', 'react-dom', 'react-dom/client', 'react-router'],
  ...['@mantine/core', '@mantine/hooks', '@mantine/notifications', 'lucide-react', 'markdown-to-jsx/react'],
  ...['zustand', 'zustand/react/shallow', '@testing-library/react'],
]

export default defineConfig({
  resolve: { alias: { '@shared': at('src/shared'), '@main': at('src/main'), '@ui': at('src/ui') } },
  test: {
    // Many tests drive a real browser and real agents. In CI a test must fail twice; the report names every retry.
    retry: process.env.CI ? 1 : 0,
    expect: { poll: { timeout: 10_000 } },
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        extends: true,
        test: {
          ...unitTests,
          name: 'pages',
          include: ['src/{ui,shared}/**/*.test.{ts,tsx}'],
          // They start no programs and load no native code, so a thread, which starts faster than a process, is enough.
          pool: 'threads',
          // Node.js would load thousands of small files for each test. React and all that use it must be in this list.
          deps: { optimizer: { client: { enabled: true, include: PAGES_PACKAGES } } },
          // Other style sheets are replaced by empty ones; this one is read by its contrast test.
          css: { include: [/tokens\.css/] },
        },
      },
      {
        extends: true,
        test: {
          ...unitTests,
          name: 'unit',
          // Those in `test` run code of the pages against real programs, for which the pages' folder has no types.
          include: ['src/{main,programs}/**/*.test.ts', 'test/*.test.ts'],
          // The same identity and settings of git on every machine.
          env: { GIT_CONFIG_GLOBAL: at('test/builders/gitconfig'), GIT_CONFIG_NOSYSTEM: '1', EMAIL: '' },
        },
      },
      {
        extends: true,
        test: {
          name: 'end to end',
          include: ['test/**/*.e2e.ts'],
          testTimeout: 120_000,
          hookTimeout: 60_000,
          // Each runs the program with a browser of its own: few at a time, and after the others.
          maxWorkers: '50%',
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
