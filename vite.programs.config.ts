import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

/** Each program is one file that needs nothing but Node. */
export default defineConfig({
  resolve: { alias: { '@shared': at('src/shared') } },
  publicDir: false,
  ssr: { noExternal: true },
  build: {
    ssr: at('src/programs/mcp-server.ts'),
    target: 'node20',
    outDir: 'resources',
    emptyOutDir: false,
    rolldownOptions: { output: { entryFileNames: '[name].mjs' } },
  },
})
