import { expect, it } from 'vitest'
import { ideIconPath } from './ide-icon'

it.each([
  { id: '01000000-0000-7000-8000-000000000001', command: 'code {path}', icon: 'cursor' },
  { id: '01000000-0000-7000-8000-00000000000d', command: 'other', icon: 'vscode-insiders' },
  { id: 'own', command: '/opt/bin/subl -n {path}', icon: 'sublime-text' },
  { id: 'own', command: 'vim {path}', icon: 'generic-editor' },
  { id: 'own', command: ' code {path}', icon: 'generic-editor' },
])('shows $icon for $id with $command', ({ icon, ...ide }) => {
  expect(ideIconPath(ide)).toBe(`icons/ide/${icon}.svg`)
})
