// @vitest-environment happy-dom
import { LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import { fireEvent, screen, waitFor } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { AgreementGate } from './agreement-gate'

const { getLegalDocuments, acceptLegalAgreement } = LegalService.method
const accept = () => screen.findByRole<HTMLButtonElement>('button', { name: 'Accept & Continue' })

it('accepts the current documents once the user has agreed, and can try again', async () => {
  const accepted: string[] = []
  mainProcess.answerCall(getLegalDocuments, () => ({ currentHash: 'abc', acceptedBefore: true }))
  mainProcess.answerCall(acceptLegalAgreement, ({ hash }) => ({ success: accepted.push(hash) > 1 }))
  const onComplete = vi.fn()
  renderPage(<AgreementGate onComplete={onComplete} />)

  expect((await accept()).disabled).toBe(true)
  screen.getByText('Please accept the updated terms to continue.')
  fireEvent.click(screen.getByText(/I've read and agree/))
  fireEvent.click(await accept())
  await screen.findByText('Failed to save agreement')
  expect(onComplete).not.toHaveBeenCalled()

  fireEvent.click(await accept())
  await waitFor(() => expect(onComplete).toHaveBeenCalledOnce())
  expect(accepted).toEqual(['abc', 'abc'])
})

it('says when the documents cannot be loaded, and loads them again', async () => {
  mainProcess.answerCall(getLegalDocuments, () => Promise.reject(new Error('closed')))
  renderPage(<AgreementGate />)
  const again = await screen.findByRole('button', { name: 'Try again' })

  mainProcess.answerCall(getLegalDocuments, () => ({ currentHash: 'abc' }))
  fireEvent.click(again)
  await screen.findByText('Welcome to Ivra')
})
