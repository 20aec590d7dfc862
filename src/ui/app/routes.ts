import type { ComponentType } from 'react'

interface PageRoute {
  path: string
  /** A page that draws no title bar of its own lies under a bare one, and scrolls. */
  plain?: boolean
  load: () => Promise<ComponentType>
}

/** The windows' pages. A page's code is loaded when a window first shows it. */
export const routes: PageRoute[] = [
  { path: '/startup', load: async () => (await import('./startup-route')).StartupRoute },
  { path: '/repository/:id', load: async () => (await import('./project-route')).ProjectRoute },
  { path: '/legal', load: async () => (await import('@ui/shell/legal/legal-agreement-page')).LegalAgreementPage },
  { path: '/legal/:doc', load: async () => (await import('@ui/shell/legal/legal-document-page')).LegalDocumentPage },
  { path: '/console', load: async () => (await import('@ui/shell/console/console-page')).ConsolePage },
  { path: '/about', plain: true, load: async () => (await import('@ui/settings/about/about-page')).AboutPage },
  { path: '/settings', load: async () => (await import('@ui/settings/window/settings-page')).SettingsPage },
  { path: '/help', load: async () => (await import('@ui/chat/help/help-page')).HelpPage },
]
