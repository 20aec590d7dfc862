import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

export default defineConfig({
  root: at('src/ui/app'),
  base: '/',
  resolve: { alias: { '@shared': at('src/shared'), '@ui': at('src/ui') } },
  plugins: [react()],
  build: {
    outDir: at('dist/main/renderer/main_window'),
    // Open windows of a running Ivra still load the pieces of the build they were started from.
    emptyOutDir: false,
    // The first version that knows the CSS function light-dark().
    target: 'chrome123',
    // The content policy allows no fonts in data: addresses.
    assetsInlineLimit: (file) => (file.endsWith('.woff2') ? false : undefined),
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 600,
    rolldownOptions: {
      // Otherwise a page that uses one name of a subsystem's index.ts would load all that the index exports.
      treeshake: {
        moduleSideEffects: [
          { test: /[\\/]src[\\/](shared|ui[\\/](?!app|window-bridge)).*\.tsx?$/, sideEffects: false },
        ],
      },
    },
  },
})
