// @vitest-environment happy-dom
import { CapabilityLevel, CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { fireEvent, screen } from '@testing-library/react'
import { useIvraCapabilitiesStore } from '@ui/shell'
import { expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { TeamSetup } from './team-setup'

const { syncIvraDirectory, commitSetupChanges } = IvraDirectoryService.method
const click = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }))

it('asks for the set-up level, which opens the board, only when the files are committed or that has failed', async () => {
  const asked = vi.fn(() => ({ level: CapabilityLevel.TEAM }))
  mainProcess.answerCall(CapabilityService.method.getCapabilityLevel, asked)
  mainProcess.answerCall(syncIvraDirectory, () => ({ valid: true }))
  mainProcess.answerCall(commitSetupChanges, () => ({ error: 'The repository ignores all setup files' }))
  await useIvraCapabilitiesStore.getState().init('/shop')
  renderPage(<TeamSetup directoryPath="/shop" />)
  await click('Set up')
  await screen.findByRole('button', { name: 'Do it for me' })
  // As whenever the window gets the focus.
  await useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
  await click('Do it for me')
  await screen.findByRole('alert')
  expect(asked).toHaveBeenCalledTimes(1)
  await click('Continue without committing')
  expect(asked).toHaveBeenCalledTimes(2)
})

it('shows why the set-up failed, and tries again without the permissions', async () => {
  const merged: boolean[] = []
  mainProcess.answerCall(syncIvraDirectory, ({ mergeRecommendedPermissions }) => {
    merged.push(mergeRecommendedPermissions)
    return { valid: merged.length > 1, errors: ['No tracker', 'No statuses'] }
  })
  renderPage(<TeamSetup directoryPath="/shop" />)
  await click('Set up')
  await screen.findByText('No tracker, No statuses')
  fireEvent.click(screen.getByRole('checkbox'))
  await click('Set up')
  await screen.findByText('Do it for me')
  expect(merged).toEqual([true, false])
})

it.each([
  [{ success: true }, 'Committed.'],
  [{ success: true, hasOrigin: true }, 'Committed. Push when ready: git push'],
  [{ success: true, hasOrigin: true, pushed: true }, 'Committed. Pushed to origin.'],
  [{ success: false, error: 'No setup files found to commit' }, 'No setup files found to commit'],
])('reports the commit %o', async (result, text) => {
  mainProcess.answerCall(syncIvraDirectory, () => ({ valid: true }))
  mainProcess.answerCall(commitSetupChanges, () => result)
  renderPage(<TeamSetup directoryPath="/shop" />)
  await click('Set up')
  await click('Do it for me')
  await screen.findByText(text)
})
