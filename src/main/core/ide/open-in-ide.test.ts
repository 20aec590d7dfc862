/*
 * Runs openInIde against a real shell and a small script that writes down its arguments, then
 * checks which command resolveIdeCommand picks from a test database.
 */
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { openInIde, resolveIdeCommand } from './open-in-ide'

it.skipIf(process.platform === 'win32').each(['{path}', '"{path}"'])('passes any path as %s', async (placeholder) => {
  const folder = temporaryFolder()
  vi.stubEnv('SHELL', '/bin/sh')
  // A login shell reads start files from the home folder; a temporary one keeps the developer's
  // own out of the test.
  vi.stubEnv('HOME', folder)
  writeFiles(folder, { 'my ide': `#!/bin/sh\nprintf '%s|' "$@" > ${folder}/opened` })
  chmodSync(join(folder, 'my ide'), 0o755)

  // The blank would split the path, $& would be expanded by a replacement string, and the shell
  // gives meaning to the rest.
  const path = '/a b/$& $(id) `id` "x"; \\'
  expect(await openInIde(path, `"${folder}/my ide" ${placeholder}`)).toEqual({ ok: true })
  // The answer comes before the script has run, so the file is polled. The script ends each
  // argument with a bar, so a split path would show more than one.
  await expect.poll(() => readFileSync(join(folder, 'opened'), 'utf8'), { timeout: 15_000 }).toBe(`${path}|`)
  expect(await openInIde(path, 'no-such-ide {path}')).toEqual({
    ok: false,
    error: 'cli_not_found',
    cliName: 'no-such-ide',
  })
  expect(await openInIde(path, ' ')).toEqual({ ok: false, error: 'no_ide_configured' })
})

it('takes the named configuration, else the default one', async () => {
  const connection = await openTestDatabase()
  const other = connection.queryOne<{ id: string; command: string }>(
    'SELECT * FROM ide_configurations WHERE NOT is_default',
  )
  expect(resolveIdeCommand(connection, other?.id)).toBe(other?.command)
  // An id that matches no row leaves the default row as the only result.
  expect(resolveIdeCommand(connection, 'gone')).toBe('code {path}')
})
