/*
 * Checks which view `startupView` picks, as a table of cases. Each row overrides a few fields of
 * one base state, a boot window still waiting for its level, and gives the expected summary. The
 * boot states come from the real reducer, so the rows also rely on how it records stages.
 */
import { initialBootState, reduceBootEvent } from '@shared/boot-stages'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { expect, it } from 'vitest'
import { type StartupState, type StartupView, startupView } from './startup-view'

const { UNSPECIFIED, NONE, LEGAL_AGREEMENT, CODE_AGENT, GIT, REPOSITORY } = CapabilityLevel

const migrating = reduceBootEvent(initialBootState, { type: 'stage-complete', stageKey: 'database' })
/**
 * Built on `migrating`, so the error row still expects the database step to be ticked.
 */
const failed = reduceBootEvent(migrating, { type: 'stage-error', stageKey: 'migrations', message: 'disk full' })
/**
 * Four of the five stages. `interface` stays open on purpose: the snapshot ends it, so the same
 * boot state shows boot steps without a snapshot and the project's launch with one.
 */
const started = ['database', 'migrations', 'services', 'setup'].reduce(
  (state, stageKey) => reduceBootEvent(state, { type: 'stage-complete', stageKey }),
  initialBootState,
)
/**
 * Paired with an answered LEGAL_AGREEMENT, this has to lose: the row expects 'coding-agent', not
 * the launch of p1.
 */
const withProject = { capabilityLevel: REPOSITORY, primaryRepoId: 'p1' }

/** The kind of view; of step lists also what is complete. */
const summary = (view: StartupView) =>
  view.kind === 'launch'
    ? [view.steps.map(({ key, complete }) => (complete ? `${key} ✓` : key)).join(', '), view.error?.message]
    : view.kind

// The columns are the name for the test title, the overridden fields and the expected summary.
it.each<[string, Partial<StartupState>, unknown]>([
  [
    'boot steps in the launch window',
    { boot: migrating },
    ['database ✓, migrations, services, setup, interface', undefined],
  ],
  [
    'the last boot step until the start is complete',
    { boot: started },
    ['database ✓, migrations ✓, services ✓, setup ✓, interface', undefined],
  ],
  [
    'a boot error, whatever the level',
    { boot: failed, honoredLevel: GIT, loading: false },
    ['database ✓, migrations, services, setup, interface', 'disk full'],
  ],
  [
    'the launch of the project that the start has found',
    { boot: started, snapshot: withProject },
    ['opening ✓, project, configuration, agents', undefined],
  ],
  ['an empty card in a later window', { isBootWindow: false }, 'loading'],
  [
    'the agreement at once, when the start has found it missing',
    { boot: started, snapshot: { capabilityLevel: NONE, primaryRepoId: null } },
    'agreement',
  ],
  ['the agreement, when the level could not be found out', { isBootWindow: false, loading: false }, 'agreement'],
  [
    'the answered level, not the older snapshot',
    { boot: started, snapshot: withProject, honoredLevel: LEGAL_AGREEMENT },
    'coding-agent',
  ],
  ['Git', { honoredLevel: CODE_AGENT }, 'git'],
  ['a way to add the first project', { honoredLevel: GIT }, 'add-project'],
  ['nothing while a project opens', { honoredLevel: REPOSITORY }, 'nothing'],
  ['a way to add another project', { honoredLevel: REPOSITORY, addProject: true }, 'add-project'],
])('shows %s', (_, state, expected) => {
  // UNSPECIFIED together with `loading` means that no answer has come. A row that sets
  // `honoredLevel` counts as answered although `loading` stays true: CODE_AGENT is below GIT and
  // so gives 'git'.
  const launching: StartupState = {
    honoredLevel: UNSPECIFIED,
    loading: true,
    snapshot: null,
    isBootWindow: true,
    boot: initialBootState,
    addProject: false,
  }
  expect(summary(startupView({ ...launching, ...state }))).toEqual(expected)
})
