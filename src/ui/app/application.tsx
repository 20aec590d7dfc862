import '@mantine/core/styles.layer.css'
import '@mantine/notifications/styles.layer.css'
import '@ui/shell/theme/theme.css'
import { type MantineColorSchemeManager, MantineProvider } from '@mantine/core'
import { Notifications } from '@mantine/notifications'
import { ClosingModals } from '@ui/shell/closing/closing-modals'
import { ErrorBoundary } from '@ui/shell/errors/error-boundary'
import { watchUncaughtErrors } from '@ui/shell/errors/error-reporting'
import { GlobalErrorModal } from '@ui/shell/errors/global-error-modal'
import { keepEscapeForDialogs } from '@ui/shell/frame/dialog-escape'
import { ignoreStrayClicks } from '@ui/shell/frame/stray-clicks'
import { isColorScheme } from '@ui/shell/theme/color-scheme'
import { cssVariables, theme } from '@ui/shell/theme/theme'
import { type ComponentType, useEffect, useLayoutEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { HashRouter } from 'react-router'
import { AppRoutes } from './app-routes'

watchUncaughtErrors()
ignoreStrayClicks()
keepEscapeForDialogs()
markFocus()

const { colorScheme } = WindowBridge
const initialColorScheme = isColorScheme(colorScheme) ? colorScheme : 'auto'
document.documentElement.dataset.mantineColorScheme = initialColorScheme

/** The settings keep the colour scheme; see `ColorSchemeSync`. */
const unsavedColorScheme: MantineColorSchemeManager = {
  get: (defaultValue) => defaultValue,
  set() {},
  subscribe() {},
  unsubscribe() {},
  clear() {},
}

const root = document.getElementById('root')
if (root) createRoot(root).render(<Application />)

function Application() {
  return (
    <MantineProvider
      theme={theme}
      cssVariablesResolver={cssVariables}
      defaultColorScheme={initialColorScheme}
      colorSchemeManager={unsavedColorScheme}
    >
      <Notifications position="top-right" autoClose={false} />
      <ColorSchemeSync />
      <ClosingModals />
      <ErrorBoundary name="Application" fallback="full">
        <HashRouter>
          <AppRoutes />
        </HashRouter>
        <GlobalErrorModal />
      </ErrorBoundary>
      <BootSkeletonRemover />
    </MantineProvider>
  )
}

/** The stores of the settings come with much of the call schema, which the first picture need not wait for. */
function ColorSchemeSync() {
  const [Sync, setSync] = useState<ComponentType>()
  useEffect(() => void import('./color-scheme-sync').then((module) => setSync(() => module.ColorSchemeSync)), [])
  return Sync && <Sync />
}

function BootSkeletonRemover() {
  useLayoutEffect(() => document.documentElement.classList.remove('ivra-boot-skeleton'), [])
  return null
}

function markFocus() {
  const mark = (focused: boolean) => document.documentElement.classList.toggle('window-focused', focused)
  mark(document.hasFocus())
  window.addEventListener('focus', () => mark(true))
  window.addEventListener('blur', () => mark(false))
}
