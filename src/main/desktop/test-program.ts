// A minimal program with the shell, for tests that need processes of their own.
import { createDesktopShell } from '.'

const [dataDir = '', pagesDir = '', name = ''] = process.argv.slice(2)
const shell = await createDesktopShell({
  dataDir,
  pagesDir,
  appName: 'Test',
  isPackaged: false,
  contentPolicy: "default-src 'self'",
  permissions: [],
  argv: [name],
  headless: true,
  exit: (code) => process.exit(code),
})
if (shell) {
  shell.on('second-start', ([other]) => console.log(`started again with ${other}`))
  process.on('SIGTERM', () => shell.quit())
  await shell.ready
  const start = { colorScheme: 'auto', bootSkeleton: false, platform: process.platform, defaultShell: '' }
  const content = { kind: 'app' as const, route: '/', start }
  shell
    .createWindow({ width: 800, height: 600, backgroundColor: '#191a1c', content })
    .on('loaded', () => console.log('window loaded'))
}
