import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { readFiles, writeFiles } from './builders/files'
import { createPlace, installAgentAndIdentity, startProgram } from './builders/program'
import { createRepository } from './builders/repository'
import { addFirstProject } from './builders/start-page'

it("opens a cloned project whose links lead to the user's own files with a message, and leaves those alone", async () => {
  const place = createPlace()
  installAgentAndIdentity(place)
  const outside = join(place.home, 'private')
  writeFiles(outside, { 'settings.json': '{ "token": "SECRET" }', 'workflows.json': 'SECRET' })
  const before = readFiles(outside)
  const repository = await createRepository()
  for (const [link, target] of Object.entries({ '.claude': outside, '.ivra': outside, '.mcp.json': '/dev/zero' })) {
    symlinkSync(target, join(repository.path, link))
  }
  await repository.commit('main', { 'a.txt': 'a' })

  const program = await startProgram(place)
  const project = await addFirstProject(program, repository.path)
  const message = project.getByRole('alert').filter({ hasText: 'Some project files could not be set up' })
  await expect
    .poll(() => message.getByRole('listitem').allInnerTexts())
    .toEqual(
      ['.ivra', '.mcp.json', '.claude'].map(
        (link) => `${link} is a link that leads outside the project, so Ivra leaves it alone`,
      ),
    )
  expect(await project.locator('body').innerText()).not.toMatch(/SECRET|Workflow configuration invalid/)
  program.program.kill('SIGINT')
  await program.exited
  expect(readFiles(outside)).toEqual(before)
})
