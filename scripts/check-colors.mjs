// Checks that the pages take every colour from the theme, and use only tokens that exist.
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const ROOT = fileURLToPath(new URL('../src/ui', import.meta.url))
const THEME = 'shell/theme/'

const NAMES = 'white|black|red|green|blue|yellow|orange|purple|pink|gr[ae]y|silver'
const COLOR_FUNCTION = /\b(?:rgba?|hsla?|hwb|oklch|oklab)\(\s*[\d.]/g
const PALETTE_SHADE = /--mantine-(?:color-[a-z]+|primary-color)-\d\b/g
const RULES = {
  css: [/#[\da-f]{3,8}(?![\w-])/gi, new RegExp(`(?<=[\\s,(])(?:${NAMES})(?=[\\s,;)])`, 'g')],
  // Three or four digits after "#" are more likely an issue's number.
  code: [/#(?:[\da-f]{8}|[\da-f]{6}|(?=\d*[a-f])[\da-f]{3})(?![\w-])/gi, new RegExp(`['"](?:${NAMES})\\.\\d['"]`, 'g')],
}

/** Blanks comments out and keeps the line numbers. */
function withoutComments(text) {
  return text.replace(/(?<=^|[\s{])(?:\/\*[\s\S]*?\*\/|\/\/.*)/g, (comment) => comment.replace(/./g, ' '))
}

const files = readdirSync(ROOT, { recursive: true })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => /\.(css|tsx?)$/.test(file) && !/\.test\.tsx?$/.test(file))
  .map((file) => ({ file, text: withoutComments(readFileSync(`${ROOT}/${file}`, 'utf8')) }))

// A token is defined by a declaration in CSS, or by a quoted name in a style object or `setProperty`.
const DEFINITION = /(--ivra-[\w-]+)'?:|setProperty\('(--ivra-[\w-]+)/g
const tokens = new Set(files.flatMap(({ text }) => [...text.matchAll(DEFINITION)].map(([, a, b]) => a ?? b)))

for (const { file, text } of files) {
  const report = ({ index, 0: found }, advice) => {
    console.log(`src/ui/${file}:${text.slice(0, index).split('\n').length} ${found}: ${advice}`)
    process.exitCode = 1
  }
  // A name that ends in a hyphen is completed at run time.
  for (const use of text.matchAll(/--ivra-[\w-]*\w(?![\w$-])/g)) {
    if (!tokens.has(use[0])) report(use, `no such token in src/ui/${THEME}tokens.css`)
  }
  if (file.startsWith(THEME)) continue
  for (const rule of [COLOR_FUNCTION, PALETTE_SHADE, ...RULES[file.endsWith('.css') ? 'css' : 'code']]) {
    for (const color of text.matchAll(rule)) report(color, `use a token of src/ui/${THEME}tokens.css, or add one`)
  }
}
