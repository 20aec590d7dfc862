import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'

const read = (path: string) => readFileSync(new URL(path, import.meta.url), 'utf8')

it("gives dialogs the colours of the pages' theme", () => {
  const copies = read('./dialog.html').match(/--ivra-[\w-]+: [^;]+;/g) ?? []
  const theme = read('../../ui/shell/theme/tokens.css')

  expect(copies).not.toEqual([])
  expect(copies.filter((token) => !theme.includes(token))).toEqual([])
})
