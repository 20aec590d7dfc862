import { expect, it } from 'vitest'
import { extractPatchEdit } from './patch-edit'

const envelope = (body: string) => `*** Begin Patch\n${body}\n*** End Patch`
const hunk = '--- a/a.ts\n+++ b/a.ts\n@@ -1,2 +1,2 @@\n same\n-old\n+new'

it.each([
  [{ patch: '', diff: `${hunk}\n@@ -9 +9 @@\n more` }, ['a.ts', 'same\nold\nmore', 'same\nnew\nmore', false]],
  [{ patch: `${hunk}\n--- a/b\n+++ b/b\n@@ -1 +1 @@\n+b`, file_path: '/x' }, ['/x', 'same\nold', 'same\nnew', false]],
  [{ content: '--- /dev/null\n+++ b/n.ts\n@@ -0,0 +1 @@\n+a\n' }, ['n.ts', '', 'a\n', true]],
  [{ patch: '--- a/gone.ts\n+++ /dev/null\n@@ -1 +0,0 @@\n-a' }, ['gone.ts', 'a', '', false]],
  [
    { patchText: envelope('*** Update File: a.ts \n@@ f\n same\n-old\n+new\n*** Add File: b\n+b') },
    ['a.ts', 'same\nold', 'same\nnew', false],
  ],
  [{ patch: envelope('*** Add File: n.ts\n+a') }, ['n.ts', '', 'a', true]],
  [{ patch: envelope('*** Delete File: gone.ts') }, ['gone.ts', '', '', false]],
  [{ patch: envelope('*** Update File: a.ts') }, undefined],
  [{ content: 'no patch', file_path: '/x' }, undefined],
])('reads the first file of %j', (input, expected) => {
  const edit = extractPatchEdit(input)
  expect(edit && [edit.filePath, edit.oldString, edit.newString, edit.isWrite]).toEqual(expected)
})
