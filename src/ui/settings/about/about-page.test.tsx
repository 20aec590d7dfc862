// @vitest-environment happy-dom
import { ApplicationService } from '@shared/schema/havrindel/v1/application_pb'
import { screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { AboutPage } from './about-page'

it.each([
  {
    buildNumber: '812',
    commitHash: 'be8d2a2',
    buildChannel: 'internal',
    lines: ['Build 812 (be8d2a2)', 'Internal Build'],
  },
  { buildNumber: '812', lines: ['Build 812'] },
  { buildNumber: 'local', commitHash: 'be8d2a2', lines: ['local build'] },
  { buildNumber: '', lines: ['local build'] },
])('describes the build: $lines', async ({ lines, ...build }) => {
  // `lines` is split off in the parameter, so just the build fields go into the answer. The second
  // case sends no commit hash and expects no brackets after the number.
  mainProcess.answerCall(ApplicationService.method.getAbout, () => ({ version: '1.2.3', schemaVersion: 42, ...build }))
  renderPage(<AboutPage />)
  const version = await screen.findByText('Version 1.2.3')
  const [buildLine, ...channel] = lines
  const shown = [...(version.parentElement?.children ?? [])].map(({ textContent }) => textContent)
  // The leading empty string is the icon, which has no text. Comparing the whole list of children
  // also proves that no badge appears when a case names no channel.
  expect(shown).toEqual(['', 'Version 1.2.3', buildLine, 'Schema v42', ...channel])
})
