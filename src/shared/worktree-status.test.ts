/*
 * Checks that `fileNames` splits renames and undoes git's quoting.
 */
import { expect, it } from 'vitest'
import { fileNames } from './worktree-status'

// An arrow inside quotes separates nothing. `\303\274` is the bytes C3 BC, which must be decoded
// together to give "ü".
it.each([
  { path: 'src/a.ts', names: ['src/a.ts'] },
  { path: '"my file.txt"', names: ['my file.txt'] },
  { path: '"gr\\303\\274n/\\"a\\\\b\\"\\t\\360\\237\\214\\262.txt"', names: ['grün/"a\\b"\t🌲.txt'] },
  { path: 'old.ts -> "new name.ts"', names: ['old.ts', 'new name.ts'] },
  { path: '"a -> b"', names: ['a -> b'] },
  // Not from git: an agent's tools name files as they are.
  { path: 'my file -> x y.txt', names: ['my file -> x y.txt'] },
])('reads $path as $names', ({ path, names }) => {
  expect(fileNames(path)).toEqual(names)
})
