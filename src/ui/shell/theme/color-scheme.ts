/*
 * Narrows a string that may be missing to Mantine's three colour schemes.
 */
import type { MantineColorScheme } from '@mantine/core'

export function isColorScheme(value: string | undefined): value is MantineColorScheme {
  return value === 'light' || value === 'auto' || value === 'dark'
}
