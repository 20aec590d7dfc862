// Checks that imports point one way. Paths are resolved, so a relative import cannot get around the rules.
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { posix } from 'node:path'
import { fileURLToPath } from 'node:url'

/** From the top floor down. A folder may import from later floors only; folders in one entry not from each other. */
const FLOORS = {
  main: [['app'], ['agent-bridge'], ['agents'], ['usage'], ['projects'], ['integrations'], ['core'], ['desktop']],
  ui: [
    ['app'],
    ['workspace', 'add-project'],
    ['chat'],
    ['usage'],
    ['session'],
    ['project'],
    ['settings'],
    ['shell'],
    ['window-bridge'],
  ],
}

/** Collections of independent modules, which are imported one by one instead of through an `index.ts`. */
const WITHOUT_INDEX = ['main/core', 'main/desktop']

/** Why `file` must not import `target`, or undefined when it may. Both are paths below `src`. */
function checkImport(file, target, isFolder) {
  const [side, folder] = file.split('/')
  const [targetSide, targetFolder] = target.split('/')
  if (targetSide === 'shared') return undefined
  if (targetSide !== side) return `src/${side} may import only itself and src/shared`
  if (!FLOORS[side] || folder === targetFolder) return undefined

  const floorOf = (name) => FLOORS[side].findIndex((floor) => floor.includes(name))
  if (floorOf(folder) < 0) return `${side}/${folder} has no floor in scripts/check-floors.mjs`
  if (floorOf(targetFolder) <= floorOf(folder)) return `${side}/${targetFolder} is not below ${side}/${folder}`
  // The routes name single files, so that a window loads only the page that it shows.
  if (isFolder || WITHOUT_INDEX.includes(`${side}/${targetFolder}`) || file.startsWith('ui/app/')) return undefined
  return `import it through an index.ts of ${side}/${targetFolder}`
}

function findViolations(root) {
  const files = readdirSync(root, { recursive: true })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file))
  return files.flatMap((file) => {
    const imports = readFileSync(`${root}/${file}`, 'utf8').matchAll(/\b(?:from |import[ (])'([^'?]+)/g)
    return [...imports].flatMap(([, specifier]) => {
      const target = resolve(file, specifier)
      // Outside `src` lie data files, such as the migrations.
      if (!target || target.startsWith('../')) return []
      const isFolder = statSync(`${root}/${target}`, { throwIfNoEntry: false })?.isDirectory() ?? false
      const reason = checkImport(file, target, isFolder)
      return reason ? [`src/${file} imports '${specifier}': ${reason}`] : []
    })
  })
}

function resolve(file, specifier) {
  if (specifier.startsWith('.')) return posix.join(posix.dirname(file), specifier)
  return /^@(main|ui|shared)\//.test(specifier) ? posix.normalize(specifier.slice(1)) : undefined
}

const violations = findViolations(fileURLToPath(new URL('../src', import.meta.url)))
for (const violation of violations) console.log(violation)
process.exitCode = violations.length > 0 ? 1 : 0
