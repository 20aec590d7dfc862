// @vitest-environment happy-dom
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { ACCOUNT_EDITORS } from './account-editors'

it("stores a project's Jira account on Enter only when Jira accepts it", async () => {
  const stored: unknown[] = []
  const { setCredential, testConnection } = CredentialService.method
  mainProcess.answerCall(testConnection, ({ candidate }) => ({ success: candidate?.token === 'right', message: '401' }))
  mainProcess.answerCall(setCredential, ({ provider, credential }) => {
    stored.push([provider, credential?.token])
    return {}
  })
  renderPage(<ACCOUNT_EDITORS.jira credentialKey="jira:repo:shop" onConnected={() => {}} />)
  const fill = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })
  fill('Jira Site URL', 'acme.atlassian.net')
  fill('Email Address', 'ada@example.com')

  for (const token of ['mistyped', 'right']) {
    fill('Jira API Token', token)
    await act(async () => fireEvent.keyDown(screen.getByLabelText('Jira API Token'), { key: 'Enter' }))
  }
  expect(stored).toEqual([['jira:repo:shop', 'right']])
})
