// @vitest-environment happy-dom
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { liveSession, openSession, sentTo, settle } from '../../../../test/builders/session'
import { receiveApproval, withdrawPrompts } from '../conversation/prompts'
import { handleTabClick } from './navigation'
import { handleSaveRename, handleStartRename, setRenameValue } from './rename'
import { moveTab } from './reorder'
import { handleConfirmDeleteSubtab, handleCreateSubtab, handleRequestDeleteSubtab, handleSubtabExit } from './subtabs'
import { useTabDialogs } from './tab-dialogs-store'
import { deleteTab, dropTab, refreshTabs } from './tab-list'
import { appendTab, findTab, patchTab, useTabs } from './tabs-store'
import { discardAndLeaveEditor, keepEditing, setActiveView, useViewStore } from './view-store'

const { method } = RepositoryWindowService
const team = [
  { id: 'ada', role: 'worker' },
  { id: 'rex', role: 'reviewer' },
  { id: 'bob', role: 'worker' },
  { id: 'plan', role: 'admin' },
]
/**
 * Tests that pass this to openSession leave 'rex' and 'bob' without a live session, which is what
 * makes them idle.
 */
const running = { sessions: ['ada', 'plan'].map(liveSession) }
const tabIds = () => useTabs.getState().tabs.map(({ id }) => id)
/**
 * Read as a pair because both stores must agree: a tab gives its id twice, a named view gives its
 * name and an empty tab id.
 */
const view = () => [useViewStore.getState().activeView, useTabs.getState().activeTabId]

it('keeps live sessions, and whatever changed during the request, when the list is read again', async () => {
  const stored = await openSession(team, { running })
  patchTab('ada', { notificationState: 'permission_prompt' })
  const tabs = [...stored.values()].map((tab) => ({ ...tab, name: tab.name.toUpperCase() }))
  // This deletion never finishes, so 'plan' is still being deleted when a list that contains it
  // arrives. It must not come back.
  mainProcess.answerCall(method.deleteTab, () => new Promise(() => {}))
  void deleteTab('plan')
  // These changes happen after the request has started and before its answer arrives. The answer
  // still has 'rex', lacks 'help' and knows no issue number for 'bob', so taking it over as it is
  // would undo all three.
  mainProcess.answerCall(method.listTabs, () => {
    patchTab('bob', { dispatchedIssueNumber: '5' })
    dropTab('rex')
    appendTab(createAgentTab('help', 'admin'))
    return { tabs }
  })
  await refreshTabs()
  // toMatchObject also compares the length of an array, so this proves that 'plan' and 'rex' are
  // gone.
  expect(useTabs.getState().tabs).toMatchObject([
    { name: 'ADA', session: { sdk: true }, notificationState: 'permission_prompt' },
    { name: 'BOB', dispatchedIssueNumber: '5' },
    { name: 'help' },
  ])
})

it('keeps a change to a new tab that two requests at once have listed', async () => {
  await openSession([])
  const list = { tabs: [{ id: 'late', role: 'admin' }] }
  mainProcess.answerCall(method.listTabs, () => list)
  const first = refreshTabs()
  // Set only after the first request has started, since an answer that waits for that request
  // would otherwise wait for itself. The tab is patched once the first list has added it, and the
  // second list, without the issue number, must not overwrite that.
  mainProcess.answerCall(method.listTabs, async () => {
    await first
    patchTab('late', { dispatchedIssueNumber: '5' })
    return list
  })
  await refreshTabs()
  expect(findTab('late')?.dispatchedIssueNumber).toBe('5')
})

it.each([
  { activeTabId: 'rex', opens: '' },
  { activeTabId: 'help', opens: 'help' },
])('opens with "$opens" when $activeTabId was active', async ({ activeTabId, opens }) => {
  // No tab has a live session here. The admin's tab is opened again even so, the reviewer's is
  // not.
  await openSession([...team.slice(0, 3), { id: 'help', role: 'admin' }], { activeTabId })
  expect(useTabs.getState().activeTabId).toBe(opens)
})

it('shows the last status of an agent when the window opens, but not which file it was editing', async () => {
  // Both are stored in the same way. Only hide_from_activity makes the second one come back as an
  // empty string.
  const [finished, edited] = [{ message: 'Finished' }, { message: 'Edited a.ts', hide_from_activity: true }]
  await openSession([
    { id: 'ada', role: 'worker', lastStatusUpdate: JSON.stringify(finished) },
    { id: 'rex', role: 'reviewer', lastStatusUpdate: JSON.stringify(edited) },
  ])
  expect(useTabs.getState().tabs.map((tab) => tab.lastStatusUpdate)).toEqual([JSON.stringify(finished), ''])
})

it('switches through the sidebar in its order, passing over idle agents', async () => {
  await openSession(team.slice(0, 3), { running })
  // Here 'bob' stands before 'ada', unlike in the store, so the walk shows which order counts.
  // From the board, "next" skips 'bob' and reaches 'ada', then skips 'rex' and wraps round to New
  // Task. "prev" takes the same way back.
  const keys = ['new-task', 'board', 'tab:bob', 'tab:ada', 'tab:rex']
  document.body.innerHTML = keys.map((key) => `<a data-nav-key="${key}"></a>`).join('')
  setActiveView('tasks')
  const visited = (['next', 'next', 'prev', 'prev'] as const).map((direction) => {
    mainProcess.push('onTabSwitch', direction)
    return view()
  })
  expect(visited).toEqual([
    ['ada', 'ada'],
    ['new-agent', ''],
    ['ada', 'ada'],
    ['tasks', ''],
  ])

  // The walk has ended on the board, so it is one of these two pushes that must lead to 'ada'.
  mainProcess.push('onTabFocusIndex', 2)
  mainProcess.push('onTabFocusIndex', 4)
  expect(view()).toEqual(['ada', 'ada'])
  // Without 'ada' the window falls back to New Task, and 'bob' has no session to show.
  // requestNewAgent raises focusRequested only when New Task is open already, hence the 1.
  dropTab('ada')
  mainProcess.push('onActivateTab', 'bob')
  expect([...view(), useViewStore.getState().focusRequested]).toEqual(['new-agent', '', 1])
})

it('clears the attention mark of a tab that is opened, unless its agent still waits for an answer', async () => {
  await openSession(team, { running })
  patchTab('plan', { notificationState: 'idle_prompt' })
  // Unlike the mark set on 'plan', this one has an open approval behind it, so a click must leave
  // it until the prompt is withdrawn.
  receiveApproval({ tabId: 'ada', toolName: 'Bash', toolUseID: '1', input: {} })
  const markAfterOpening = (id: string) => {
    handleTabClick({ id })
    return findTab(id)?.notificationState
  }
  expect(['plan', 'ada'].map(markAfterOpening)).toEqual([undefined, 'permission_prompt'])
  withdrawPrompts('ada')
  expect(markAfterOpening('ada')).toBeUndefined()
})

it('stays in the editor with unsaved changes until they are discarded', async () => {
  await openSession(team, { running })
  setActiveView('workflow-editor')
  useViewStore.setState({ workflowDirty: true })
  // With workflowDirty set, setActiveView only stores 'ada' as unsavedChangesTarget and returns,
  // so neither store moves to the tab.
  handleTabClick({ id: 'ada' })
  keepEditing()
  expect(view()).toEqual(['workflow-editor', ''])
  // keepEditing has forgotten the target, so a second click is needed. Discarding resets
  // workflowDirty before it calls setActiveView, which would otherwise ask again.
  handleTabClick({ id: 'ada' })
  discardAndLeaveEditor()
  expect(view()).toEqual(['ada', 'ada'])
})

it('watches the worktree of an agent that has ended while its tab is open', async () => {
  await openSession(team, { running })
  // Each push carries the complete list of paths, so just the last one counts.
  const watched = () => sentTo('git.pushWorktreePaths').at(-1)?.[1]
  // An agent that has ended no longer counts as working, and its tab is not the active one, so its
  // path is dropped. The click below makes it active, which brings the path back.
  patchTab('ada', { isCompleted: true })
  expect(watched()).not.toContain('/trees/ada')
  handleTabClick({ id: 'ada' })
  expect(watched()).toContain('/trees/ada')
})

it('reorders within a role, and undoes only the order when that fails', async () => {
  await openSession(team.slice(0, 3), { running })
  // 'rex' is the only reviewer and has no neighbour to change places with, so the order stays.
  await moveTab('rex', -1)
  // The nearest worker above is 'ada', two places up. The two change places around 'rex', which
  // gives bob, rex, ada.
  await moveTab('bob', -1)
  expect(tabIds()).toEqual(['bob', 'rex', 'ada'])
  // The first push comes before 'ada' has her session, the second after it. Moving tabs adds none,
  // because the set of paths is still the same.
  expect(sentTo('git.pushWorktreePaths')).toEqual([
    ['shop', ['/shop']],
    ['shop', ['/shop', '/trees/ada']],
  ])

  // The patch arrives while the move is being saved. Putting back a copy of the whole list after
  // the error would lose the '5', so only the order may be restored.
  mainProcess.answerCall(method.reorderTabs, () => {
    patchTab('bob', { dispatchedIssueNumber: '5' })
    throw new Error('locked')
  })
  await moveTab('bob', 1)
  expect([tabIds(), findTab('bob')?.dispatchedIssueNumber]).toEqual([['bob', 'rex', 'ada'], '5'])
})

it.each([
  { typed: ' Grace ', name: 'Grace', error: '' },
  { typed: ' ada ', name: 'ada', error: '' },
  { typed: ' ', name: 'ada', error: 'Name is required.' },
  { typed: '--', name: 'ada', error: 'Name must contain at least one letter or number.' },
  { typed: 'bob', name: 'ada', error: '"bob" is already in use.' },
  { typed: 'Refused', name: 'ada', error: 'The database is locked' },
])('renaming to "$typed" gives "$name" "$error"', async ({ typed, name, error }) => {
  await openSession(team)
  // Any name but 'Grace' is refused here. The row ' ada ' therefore has no error only if an
  // unchanged name is not sent, and the rows with messages of their own show that those checks
  // come before the request.
  mainProcess.answerCall(method.renameTab, ({ name }) => {
    if (name !== 'Grace') throw new Error('The database is locked')
    return { tab: { name } }
  })
  handleStartRename({ id: 'ada', name: 'ada' })
  setRenameValue(typed)
  await handleSaveRename()
  expect(findTab('ada')?.name).toBe(name)
  // After an error the tab stays in editing, so that the user can correct the name.
  expect(useTabDialogs.getState()).toMatchObject({ renameError: error, editingTabId: error ? 'ada' : null })
})

it('gives new terminals other names than those of ended ones, also when two are opened at once', async () => {
  await openSession(team)
  let count = 0
  // A request without a name gets 'Terminal 1', so the numbers 2 and 3 can only come from names
  // that the page has sent.
  mainProcess.answerCall(method.createSubtab, ({ name }) => ({
    subtab: { id: `${++count}`, name: name || 'Terminal 1' },
  }))
  await handleCreateSubtab('bob')
  // The ended terminal stays in the list and keeps its name taken.
  handleSubtabExit('1')
  // Both calls start before either has an answer, so the second must also avoid the name that the
  // first has just chosen.
  await Promise.all([handleCreateSubtab('bob'), handleCreateSubtab('bob')])
  expect(findTab('bob')?.subtabs.map(({ name }) => name)).toEqual(['Terminal 1', 'Terminal 2', 'Terminal 3'])
})

it('opens a terminal under a tab, and asks before closing it while it runs', async () => {
  await openSession(team)
  mainProcess.answerCall(method.createSubtab, () => ({ subtab: { id: 'shell', resolvedCwd: '/trees/bob' } }))
  expect(await handleCreateSubtab('bob')).toBe('shell')
  // The terminal runs under the id of the sub-tab and starts in the directory that the answer has
  // resolved.
  expect(sentTo('terminal.spawn')).toEqual([[{ tabId: 'shell', cwd: '/trees/bob', env: { COLORFGBG: '15;0' } }]])
  expect(useTabs.getState()).toMatchObject({ activeTabId: 'bob', activeSubtabId: 'shell' })

  // For a running terminal this only asks, so the sub-tab is still there afterwards.
  for (const subtab of findTab('bob')?.subtabs ?? []) handleRequestDeleteSubtab(subtab)
  expect(findTab('bob')?.subtabs).toHaveLength(1)
  handleConfirmDeleteSubtab()
  // The confirmation is not awaited, so the removal and the kill need time to finish.
  await settle()
  expect([findTab('bob')?.subtabs, sentTo('terminal.kill'), useTabs.getState().activeSubtabId]).toEqual([
    [],
    [['shell']],
    null,
  ])
})
