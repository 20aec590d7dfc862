// @vitest-environment happy-dom
import { LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import { act, screen } from '@testing-library/react'
import { HashRouter } from 'react-router'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../test/builders/page-main-process'
import { renderPage } from '../../../test/builders/render-page'
import { AppRoutes } from './app-routes'

it('shows a bare title bar for an unknown route, and the page of a route that is pushed', async () => {
  mainProcess.answerCall(LegalService.method.getLegalDocuments, () => ({
    termsOfService: 'terms',
    privacyPolicy: 'notice',
  }))
  location.hash = '#/nowhere'
  renderPage(
    <HashRouter>
      <AppRoutes />
    </HashRouter>,
  )
  expect(screen.getByRole('banner').textContent).toBe('')
  expect(screen.getByRole('main').textContent).toBe('')

  act(() => mainProcess.push('startup.onNavigate', '/legal/privacy?from=menu'))
  await screen.findByText('notice')
  expect(screen.getByRole('banner').textContent).toBe('Privacy Policy')
})
