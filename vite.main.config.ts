import { execFileSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'
import manifest from './package.json' with { type: 'json' }

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

export default defineConfig(({ mode }) => ({
  resolve: { alias: { '@shared': at('src/shared'), '@main': at('src/main') } },
  define: {
    'import.meta.env.IVRA_VERSION': JSON.stringify(manifest.version),
    // Only `npm run dev` makes a development build.
    'import.meta.env.IVRA_PACKAGED': mode !== 'development',
    'import.meta.env.IVRA_COMMIT': JSON.stringify(currentCommit()),
    // A release build names its number; every other build is a local one.
    'import.meta.env.IVRA_BUILD_NUMBER': JSON.stringify(process.env.IVRA_BUILD_NUMBER || 'local'),
  },
  publicDir: false,
  // The packages with native binaries are loaded from node_modules; everything else is bundled.
  ssr: { noExternal: true, external: Object.keys(manifest.dependencies) },
  build: {
    ssr: true,
    target: 'node20',
    outDir: 'dist/main',
    // The pages' build lies inside, and a running Ivra still loads the pieces of the build it was started from.
    emptyOutDir: false,
    rolldownOptions: {
      input: { entry: at('src/main/app/entry.ts'), 'find-browser': at('src/main/desktop/find-browser.ts') },
      output: {
        entryFileNames: '[name].mjs',
        // Beside the entry, so that `import.meta.dirname` is the same folder in every module.
        chunkFileNames: '[name]-[hash].mjs',
      },
    },
  },
}))

function currentCommit(): string {
  try {
    return execFileSync('git', ['rev-parse', '--short', 'HEAD'], { encoding: 'utf8', stdio: 'pipe' }).trim()
  } catch {
    return '' // Built from an archive without history.
  }
}
