import { MantineProvider } from '@mantine/core'
import { cleanup, configure, render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach } from 'vitest'

// A busy machine takes its time to load what a page draws late.
configure({ asyncUtilTimeout: 10_000 })
afterEach(cleanup)

/** Draws part of a page as a window does, without transitions and portals. */
export function renderPage(content: ReactNode) {
  return render(content, { wrapper: ({ children }) => <MantineProvider env="test">{children}</MantineProvider> })
}
