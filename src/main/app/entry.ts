import { keepPrintingFromBlocking } from '@main/core/logging/standard-streams'
import { GRANTED_PERMISSIONS, resolveCspPolicy } from '@main/core/windows/page-policy'
import { createDesktopShell, hasNoDisplay, runningSince } from '@main/desktop'
import { APP_NAME, builtAt, isPackaged, pagesDir } from './build-values'
import { DATA_DIR_USAGE, parseDataDirFlag, resolveDataDir } from './data-dir'
import { loadApplication } from './load-application'

// The browser starts with the first lines; everything else is loaded meanwhile.
const argv = process.argv.slice(2)
keepPrintingFromBlocking()
try {
  const namedDataDir = parseDataDirFlag(argv)
  const dataDir = resolveDataDir(namedDataDir)
  const driverPort = remoteDebuggingPort(argv)
  const devServerUrl = isPackaged ? undefined : process.env.IVRA_DEV_SERVER
  const shell = await createDesktopShell({
    dataDir,
    appName: APP_NAME,
    isPackaged,
    pagesDir,
    contentPolicy: resolveCspPolicy(devServerUrl !== undefined),
    permissions: GRANTED_PERMISSIONS,
    devServerUrl,
    remoteDebuggingPort: driverPort,
    argv,
    headless: hasNoDisplay(),
    exit: (code) => process.exit(code),
  })
  if (shell) {
    const { runApplication } = await loadApplication()
    await runApplication(shell, { dataDir, usesDefaultDataDir: !namedDataDir, hasDriver: driverPort !== undefined })
  } else {
    const advice = builtAt > (runningSince(dataDir) ?? builtAt) ? ' Quit it first to use the new version.' : ''
    console.log(`${APP_NAME} is already running with ${dataDir}; its window comes to the front.${advice}`)
  }
} catch (error) {
  const { message = String(error), code } = error as Partial<NodeJS.ErrnoException>
  // An error with a code comes from the system or SQLite, and this early it means that the first files cannot be written.
  const advice = code
    ? `\nIt must be able to write to its data directory. Free space there, correct its rights, or name another folder: ${DATA_DIR_USAGE}`
    : ''
  console.error(`${APP_NAME} cannot start: ${message}${advice}`)
  process.exit(1)
}

function remoteDebuggingPort(args: string[]): number | undefined {
  const port = args.map((argument) => /^--remote-debugging-port=(\d+)$/.exec(argument)?.[1]).find(Boolean)
  return port === undefined ? undefined : Number(port)
}
