// @vitest-environment happy-dom
import { fireEvent, screen } from '@testing-library/react'
import { useBoardStore } from '@ui/project'
import { expect, it } from 'vitest'
import { createWorkflow } from '../../../../test/builders/board'
import { renderPage } from '../../../../test/builders/render-page'
import { TrackerSection } from './tracker-section'

it.each([
  { provider: 'jira', name: 'Jira', others: ['GitHub', 'Linear'] },
  // Ivra has no such tracker, but workflow files can name it.
  { provider: 'gitlab', name: 'GitLab', others: ['GitHub', 'Jira', 'Linear'] },
])('names the tracker $provider, and offers the other connected ones', ({ provider, name, others }) => {
  useBoardStore.setState({ workflow: createWorkflow({ tracker: { provider } }) })
  const connected = ['github', 'gitlab', 'jira', 'linear'] as const
  renderPage(<TrackerSection connected={[...connected]} onLaunch={() => {}} onConfirming={() => {}} />)
  screen.getByText(name)
  fireEvent.click(screen.getByRole('combobox', { name: 'Tracker' }))
  expect(screen.getAllByRole('option').map(({ textContent }) => textContent)).toEqual(others)
})
