import { MantineProvider } from '@mantine/core'
import { cleanup, render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach } from 'vitest'

afterEach(cleanup)

/** Draws part of a page as a window does, without transitions and portals. */
export function renderPage(content: ReactNode) {
  return render(<MantineProvider env="test">{content}</MantineProvider>)
}
