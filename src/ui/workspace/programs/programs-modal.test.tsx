// @vitest-environment happy-dom
import type { ProjectProgram } from '@shared/project-programs'
import { screen } from '@testing-library/react'
import { askAbout } from '@ui/project'
import { it } from 'vitest'
import { renderPage } from '../../../../test/builders/render-page'
import { ProgramsModal } from './programs-modal'

const server: ProjectProgram = { id: '1', kind: 'server', name: 'mine', text: 'node mine.js', file: 'opencode.json' }
const file = '.opencode/plugin/mine.js'
const plugin: ProjectProgram = { id: '2', kind: 'program', name: 'OpenCode plug-in', text: file, file }

it.each([
  { programs: [server], says: /^Agents also work without it/ },
  { programs: [server, plugin], says: /^OpenCode starts only if you allow it/ },
])('tells whether OpenCode starts without what the project brings: $says', async ({ programs, says }) => {
  askAbout(programs)
  renderPage(<ProgramsModal isHeldBack={false} />)
  await screen.findByText(says)
})
