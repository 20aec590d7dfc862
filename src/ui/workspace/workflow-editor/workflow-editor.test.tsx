// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { setActiveView, useTabs, useViewStore } from '@ui/session/tabs'
import { ClosingModals } from '@ui/shell/closing/closing-modals'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { sentTo, settle } from '../../../../test/builders/session'
import { discardTemplateChanges } from './editor-store'
import { SaveTemplatesButton } from './save-templates'
import { UnsavedChangesModal } from './unsaved-changes-modal'
import WorkflowEditorView from './workflow-editor-view'

const template = (name: string, file: string, content: string) => {
  return { type: 'template', id: file, name, file, content, category: content ? 'opinion' : 'extension' }
}
const commitFormat = template('Commit Message Format', 'commit-format.md', 'as')
const TEMPLATES: Record<string, object[]> = {
  work: [template('Pre-Implementation Steps', 'work-pre-implement.md', ''), commitFormat],
  'human-review': [commitFormat],
}
const documentOf = (commandName: string) => ({
  commandName,
  segments: [{ type: 'chrome', content: `Prompt of ${commandName}` }, ...(TEMPLATES[commandName] ?? [])],
})

const tree = () => within(screen.getByRole('navigation'))
const choose = (name: string, place = 0) => fireEvent.click(tree().getAllByText(name)[place] as HTMLElement)
const click = async (name: string) =>
  fireEvent.click((await screen.findAllByRole('button', { name }))[0] as HTMLElement)
const type = async (value: string) => fireEvent.change(await screen.findByRole('textbox'), { target: { value } })
const changedRows = () => tree().queryAllByText('(changed)').length

async function openEditor() {
  mainProcess.sent.length = 0
  mainProcess.answer('ivraDirectory.getAssembledCommandSegments', documentOf)
  useTabs.setState({ projectId: 'shop', directoryPath: '/shop' })
  setActiveView('workflow-editor')
  renderPage(
    <>
      <SaveTemplatesButton />
      <WorkflowEditorView />
      <UnsavedChangesModal />
      <ClosingModals />
    </>,
  )
  await screen.findByText('Prompt of collaborate')
  expect(screen.getByRole('navigation').querySelector('ul')?.textContent).toBe('Pair●Guardrails Prompt')
  fireEvent.click(screen.getByRole('radio', { name: 'Plan & Delegate' }))
  await screen.findByText('Prompt of build')
}

it('keeps edits across commands and after a failed save, and saves each file once', async () => {
  await openEditor()
  choose('Work')
  await screen.findByText('No custom content — click to add')
  choose('Pre-Implementation Steps')
  await type('Draw it first')
  choose('Commit Message Format')
  await type('c5')
  choose('Commit Message Format', 1)
  await screen.findByText('Prompt of human-review')
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('c5')

  mainProcess.answer('ivraDirectory.saveTemplateChanges', () => ({ success: false, error: 'No access' }))
  await click('Save')
  await click('Continue')
  await screen.findByText('No access')
  expect(changedRows()).toBe(3)

  mainProcess.answer('ivraDirectory.saveTemplateChanges', () => ({ success: true }))
  await click('Retry')
  await screen.findByText('Templates saved')
  const templates = [
    { file: 'work-pre-implement.md', content: 'Draw it first' },
    { file: 'commit-format.md', content: 'c5' },
  ]
  expect(sentTo('ivraDirectory.saveTemplateChanges').at(-1)).toEqual(['/shop', templates, 'shop'])
  await click('Close')
  expect([changedRows(), screen.getByRole<HTMLTextAreaElement>('textbox').value]).toEqual([0, 'c5'])
  expect(useViewStore.getState().activeView).toBe('new-agent')
})

it('forgets an edit that is typed back or discarded', async () => {
  await openEditor()
  choose('Commit Message Format')
  await type('ask')
  await type('as')
  expect([changedRows(), useViewStore.getState().workflowDirty]).toEqual([0, false])

  await type('ask')
  act(() => setActiveView('tasks'))
  await click('Discard')
  await screen.findByText('as')
  expect([changedRows(), useViewStore.getState().activeView]).toEqual([0, 'tasks'])
})

it('shows the text of a template that was changed elsewhere, and asks before it replaces it', async () => {
  await openEditor()
  choose('Commit Message Format')
  await screen.findByRole('textbox')
  const changeElsewhere = (content: string) => {
    const segments = [{ ...commitFormat, content }]
    mainProcess.answer('ivraDirectory.getAssembledCommandSegments', (commandName) => ({ commandName, segments }))
    fireEvent.focus(window)
  }
  changeElsewhere('pulled')
  await waitFor(() => expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('pulled'))

  await type('pulled and edited')
  changeElsewhere('pulled again')
  await act(settle)
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('pulled and edited')
  mainProcess.answer('ivraDirectory.saveTemplateChanges', () => ({ success: true }))
  await click('Save')
  await click('Continue')
  await screen.findByText(/^commit-format.md changed elsewhere/)
  expect(sentTo('ivraDirectory.saveTemplateChanges')).toEqual([])
  await click('Retry')
  await screen.findByText('Templates saved')
  const templates = [{ file: 'commit-format.md', content: 'pulled and edited' }]
  expect(sentTo('ivraDirectory.saveTemplateChanges')).toEqual([['/shop', templates, 'shop']])
})

it.each(['onCloseWindowConfirm', 'onQuitConfirm'] as const)('warns of unsaved edits at %s', async (question) => {
  await openEditor()
  choose('Commit Message Format')
  await type('ask')
  act(() => mainProcess.push(question))
  await screen.findByText('You have unsaved template customizations, which will be lost.')

  act(discardTemplateChanges)
  expect(screen.queryByText(/will be lost/)).toBeNull()
})

it('drops the late answer for a command that is no longer chosen, and offers to retry a failed one', async () => {
  await openEditor()
  let answerLate = () => {}
  mainProcess.answer('ivraDirectory.getAssembledCommandSegments', (name) => {
    if (name === 'work') throw new Error('Unreadable')
    return new Promise((resolve) => (answerLate = () => resolve(documentOf(name))))
  })
  choose('Review')
  choose('Work')
  await screen.findByText('Unreadable')
  answerLate()
  await act(settle)
  expect(screen.queryByText('Prompt of review')).toBeNull()

  mainProcess.answer('ivraDirectory.getAssembledCommandSegments', documentOf)
  await click('Retry')
  await screen.findByText('Prompt of work')
})
