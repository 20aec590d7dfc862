// @vitest-environment happy-dom
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { act, screen } from '@testing-library/react'
import { useBoardStore, useSettingsStore } from '@ui/project'
import { refreshTabs } from '@ui/session/tabs'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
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

  mainProcess.answerCall(RepositoryWindowService.method.listTabs, () => ({ problem: 'No space left on device' }))
  await act(refreshTabs)
  screen.getByText('No space left on device')
})
