// @vitest-environment happy-dom
import { act, screen } from '@testing-library/react'
import { useBoardStore, useSettingsStore } from '@ui/project'
import { expect, it } from 'vitest'
import { renderPage } from '../../../../test/builders/render-page'
import { openSession } from '../../../../test/builders/session'
import { DispatchProblem } from './dispatch-problem'

it('shows why queued issues wait, also while the board is fetched again', async () => {
  await openSession([])
  const repo = useSettingsStore.getState().repo as NonNullable<ReturnType<typeof useSettingsStore.getState>['repo']>
  useSettingsStore.setState({ repo: { ...repo, continuousWork: true } })
  renderPage(<DispatchProblem />)
  expect(screen.queryByRole('alert')).toBeNull()

  const set = (state: Partial<ReturnType<typeof useBoardStore.getState>>) => act(() => useBoardStore.setState(state))
  set({ error: 'Linear API rate limited', loading: false })
  set({ error: null, loading: true })
  screen.getByText('Linear API rate limited')
  set({ loading: false })
  expect(screen.queryByRole('alert')).toBeNull()
})
