// @vitest-environment happy-dom
import { CapabilityLevel, CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { useIvraCapabilitiesStore as store } from './capability-store'

const { getCapabilityLevel } = CapabilityService.method
const { init, refreshCapabilityLevel } = store.getState()

// The tests share one store, and `repoPath` is null only until the first `init`, so this test must
// run before the others. The pushed event and the direct call both return early, which is why
// `loading` is still false.
it('asks for nothing before it knows the project', async () => {
  const answer = vi.fn(() => ({ level: CapabilityLevel.GIT }))
  mainProcess.answerCall(getCapabilityLevel, answer)
  mainProcess.push('onCapabilityLevelChanged')
  await refreshCapabilityLevel()
  expect(answer).not.toHaveBeenCalled()
  expect(store.getState().loading).toBe(false)
})

it('skips a step that is done while an earlier one is missing, and survives a failure', async () => {
  const withoutGit = { level: CapabilityLevel.CODE_AGENT, hasCodeAgent: true, hasRepositories: true }
  // Only '/project' gets the useful answer, so the expected steps also prove that `init` passed
  // its path on.
  mainProcess.answerCall(getCapabilityLevel, ({ repoPath }) => (repoPath === '/project' ? withoutGit : {}))
  await init('/project')
  const known = store.getState()
  // The level is CODE_AGENT, below the repository step's own, so that finished step counts as
  // skipped. The 'code-agent' step is completed at its own level, which leaves git and team.
  expect(known.steps.filter(({ skipped }) => skipped).map(({ id }) => id)).toEqual(['repository'])
  expect(known.actionableSteps.map(({ id }) => id)).toEqual(['git', 'team'])
  expect(known.activeStep?.id).toBe('git')

  mainProcess.answerCall(getCapabilityLevel, () => Promise.reject(new Error('busy')))
  // Resolves although the call is rejected, and the whole state, `loading` included, must equal
  // the earlier one.
  await refreshCapabilityLevel()
  expect(store.getState()).toEqual(known)
})

it('keeps the newer answer when an older one comes late', async () => {
  const answers: ((level: CapabilityLevel) => void)[] = []
  mainProcess.answerCall(
    getCapabilityLevel,
    () => new Promise((resolve) => answers.push((level) => resolve({ level }))),
  )
  // Both calls take their turn number before either answer arrives, so the first one is the older.
  const refreshes = [refreshCapabilityLevel(), refreshCapabilityLevel()]
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]?.(CapabilityLevel.TEAM)
  await refreshes[1]
  // This answer belongs to the earlier turn and must be dropped.
  answers[0]?.(CapabilityLevel.NONE)
  await refreshes[0]
  expect(store.getState().honoredCapabilityLevel).toBe(CapabilityLevel.TEAM)
})
