/*
 * Checks how reported paths are shortened to the worktree and resolved against it, for both
 * separators and for drive letters.
 */
import { expect, it } from 'vitest'
import { baseName, relativeToWorktree, resolveInWorktree } from './worktree-paths'

// Whole names are compared, so `tab-10` is not inside `tab-1`; case is ignored only for Windows
// roots.
it.each([
  ['/wt/tab-1/src/a.ts', '/wt/tab-1', 'src/a.ts'],
  ['/wt/tab-1/a.ts', '/wt/tab-1/', 'a.ts'],
  ['/wt/tab-10/a.ts', '/wt/tab-1', '/wt/tab-10/a.ts'],
  ['/wt/tab-1/../tab-2/a.ts', '/wt/tab-1', '/wt/tab-1/../tab-2/a.ts'],
  ['/WT/a.ts', '/wt', '/WT/a.ts'],
  ['c:\\WT\\src\\a.ts', 'C:/wt', 'src/a.ts'],
  ['D:\\wt\\a.ts', 'C:\\wt', 'D:\\wt\\a.ts'],
  ['./src\\a.ts', 'C:\\wt', 'src/a.ts'],
])('%s relative to %s is %s', (path, worktree, relative) => {
  // A path outside comes back unchanged.
  expect(relativeToWorktree(path, worktree)).toBe(relative)
  expect(baseName(path)).toBe('a.ts')
})

it('resolves only relative paths', () => {
  const resolved = ['a.ts', '/etc/a', 'C:\\a'].map((path) => resolveInWorktree(path, '/wt/'))
  expect(resolved).toEqual(['/wt/a.ts', '/etc/a', 'C:\\a'])
})
