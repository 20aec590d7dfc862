// Draws the application's icons from their drawings in resources/icons; run it after changing one of them:
//   node scripts/render-icons.mjs
import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { findBrowser } from '../dist/main/find-browser.mjs'

const icons = 'resources/icons'
// The pages' code carries the small ones and loads the others.
const built = 'src/ui/shell/icons'
const loaded = 'src/ui/app/public/icons'
const sizes = [16, 32, 64, 96, 128, 256, 512, 1024]

const at = (path) => fileURLToPath(new URL(`../${path}`, import.meta.url))
const browser = await chromium.launch({
  executablePath: await findBrowser(),
  chromiumSandbox: process.getuid?.() !== 0,
})
const page = await browser.newPage()

for (const size of sizes) {
  // The full drawing turns to mush at 16 pixels.
  await draw(size === 16 ? 'icon-small.svg' : 'icon.svg', size, `${size <= 128 ? built : loaded}/icon-${size}.png`)
}
await draw('icon.svg', 512, `${icons}/icon.png`)
await draw('icon.svg', 256, `${icons}/icon-256.png`)
// The macOS Dock draws icons without a margin of their own larger than their neighbours.
await draw('icon.svg', 512, `${icons}/icon-dock-512.png`, 50)
await browser.close()

async function draw(drawing, size, target, margin = 0) {
  const svg = await readFile(at(`${icons}/${drawing}`), 'base64')
  await page.setViewportSize({ width: size, height: size })
  await page.setContent(
    `<style>body { margin: ${margin}px } img { display: block; width: ${size - 2 * margin}px }</style>
    <img src="data:image/svg+xml;base64,${svg}">`,
  )
  await page.screenshot({ path: at(target), omitBackground: true })
}
