import { expect, it } from 'vitest'
import { checkAdf } from '../../../../test/builders/contracts'
import type { AdfNode } from './adf'
import { adfToMarkdown } from './adf-to-markdown'
import { markdownToAdf } from './markdown-to-adf'

/** A short notation: `type:attribute(children)`, and `"text"+mark`. */
function outline({ type, attrs = {}, content, text, marks = [] }: AdfNode): string {
  if (type === 'text') return [JSON.stringify(text), ...marks.map((mark) => mark.attrs?.href ?? mark.type)].join('+')
  const { localId: _, ...shown } = attrs
  const name = [type === 'paragraph' ? 'p' : type, ...Object.values(shown)].join(':')
  return content ? `${name}(${content.map(outline).join(' ')})` : name
}

const CASES: [markdown: string, outline: string][] = [
  ['', ''],
  ['## A & <B\n\n---', 'heading:2("A & <B") rule'],
  ['one\ntwo  \nthree \\*', 'p("one two" hardBreak "three " "*")'],
  ['**a *b* c** ~~d~~', 'p("a "+strong "b"+strong+em " c"+strong " " "d"+strike)'],
  ['**a  \nb**', 'p("a"+strong hardBreak "b"+strong)'],
  ['**`a`** [**b**](u) *[`c`](v)*', 'p("a"+code " " "b"+u+strong " " "c"+v+code)'],
  ['see https://a.org <b>x</b>[]()', 'p("see " "https://a.org"+https://a.org " " "x")'],
  ['a ![alt](u) b', 'p("a ") mediaSingle:center(media:external:u:alt) p(" b")'],
  ['![](u)', 'mediaSingle:center(media:external:u:)'],
  ['```ts\na\n  b\n```\n```\n```', 'codeBlock:ts("a\\n  b") codeBlock:text()'],
  ['3. a\n   - b', 'orderedList:3(listItem(p("a") bulletList(listItem(p("b")))))'],
  ['0. a', 'orderedList:1(listItem(p("a")))'],
  ['-\n\n>', 'bulletList(listItem(p())) blockquote(p())'],
  ['- [ ] a\n- [x] *b*', 'taskList(taskItem:TODO("a") taskItem:DONE("b"+em))'],
  ['- [ ] a\n\n  more\n\n- [x] b', 'taskList(taskItem:TODO("a" hardBreak "more") taskItem:DONE("b"))'],
  ['- [ ] a\n  - [x] b', 'taskList(taskItem:TODO("a") taskList(taskItem:DONE("b")))'],
  ['- [ ] a\n- b', 'bulletList(listItem(p("a")) listItem(p("b")))'],
  ['- [ ] a\n  - b', 'bulletList(listItem(p("a") bulletList(listItem(p("b")))))'],
  ['- [ ] a\n  ```\n  b\n  ```', 'bulletList(listItem(p("a") codeBlock:text("b")))'],
  ['> - [ ] a', 'blockquote(bulletList(listItem(p("a"))))'],
  ['> # a\n> > b\n>\n> ---', 'blockquote(p("a") p("b"))'],
  ['- a\n\n  | b | c |\n  |-|-|\n  | d | e |', 'bulletList(listItem(p("a") p("b" " | " "c") p("d" " | " "e")))'],
  [
    '| a | |\n|-|-|\n| | b |',
    'table(tableRow(tableHeader(p("a")) tableHeader(p(" "))) tableRow(tableCell(p(" ")) tableCell(p("b"))))',
  ],
  ['<div>a</div>\n\n<!--\nb\n-->\n\n[b]: u', 'p("a")'],
  ['List<String> in /<id>/a<br>b', 'p("List" "<String>" " in /" "<id>" "/a" hardBreak "b")'],
  ['- ![a](u)\n\n# ![](v)', 'bulletList(listItem(p("a"+u))) heading:1("v"+v)'],
  ['a\n\n<adf>{"type":"rule"}</adf>\n\nb', 'p("a") rule p("b")'],
  ['<ADF>\n[{"type":"rule"},{"type":"rule"}]\n</ADF>\n\n<adf>[]</adf>', 'rule rule'],
]

it.each(CASES)('converts %j', (markdown, expected) => {
  const document = markdownToAdf(markdown)
  expect(outline(document)).toBe(`doc(${expected})`)
  expect(checkAdf(document)).toEqual([])
})

it.runIf(process.env.IVRA_CONTRACTS)('gives a valid document however the blocks are nested', () => {
  const containers: [first: string, rest: string][] = [
    ['> ', '> '],
    ['- ', '  '],
    ['1. ', '   '],
    ['- [ ] ', '  '],
    ['- [x] a\n\n  ', '  '],
  ]
  const nest = (texts: string[]) =>
    texts.flatMap((text) => containers.map(([first, rest]) => first + text.replaceAll('\n', `\n${rest}`)))
  // Raw nodes go to Jira as their author wrote them.
  const once = nest(CASES.map(([markdown]) => markdown).filter((markdown) => !/<adf>/i.test(markdown)))

  expect([...once, ...nest(once)].filter((markdown) => checkAdf(markdownToAdf(markdown)).length > 0)).toEqual([])
  expect(checkAdf({ version: 1, type: 'doc', content: [{ type: 'blockquote', content: [] }] })).toHaveLength(1)
})

it.each([
  ['', '<adf> tag content is empty — expected a JSON object or array'],
  ['{a}', 'Invalid JSON in <adf> tag: {a}'],
  ['[1]', 'ADF node must be a JSON object or array of objects (item 0 is not an object)'],
  ['"a"', 'ADF node must be a JSON object or array, got: "a"'],
  ['{"type":""}', 'ADF node must have a "type" string property'],
])('refuses the raw block %j', (json, message) => {
  expect(() => markdownToAdf(`<adf>${json}</adf>`)).toThrow(message)
})

it('reads a document as the Markdown that it was made from', () => {
  const markdown = [
    '## Goal',
    'Pay **in *one* step**, see [the `plan`](https://a.org/plan) and https://a.org  \nNot \\<Button>.',
    '1. First\n   - [ ] open\n     - [x] done\n2. Second\n\n   ```ts\n   a\n\n     b\n   ```',
    '> Quote\n> \n> - one\n> - two',
    '| a | b |\n|---|---|\n| c \\| d | ~~e~~ |',
    '![Sketch](https://a.org/1.png)\n\n---',
  ].join('\n\n')
  expect(adfToMarkdown(markdownToAdf(markdown))).toBe(markdown)
})

it.each([
  'a * b, *c* and **d**',
  '__init__ in my_file_name',
  'Run `npm i` in C:\\temp\\new or \\*',
  '~/a and ~~b~~',
  '[a](b), [c]: d and ![e](f)',
  '[x] done',
  '# 1',
  '- a',
  '1. a',
  '2) a',
  '> a',
  '---',
  '===',
  '<b>a</b> < c',
])('keeps the plain text %j when it is read and written back', (text) => {
  const written = markdownToAdf(
    adfToMarkdown({ type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] }),
  )
  expect(written.content).toMatchObject([{ type: 'paragraph' }])
  const nodes = written.content?.[0]?.content ?? []
  expect(nodes.map((node) => node.text).join('')).toBe(text)
  expect(nodes.flatMap(({ marks = [] }) => marks)).toEqual([])
})

it("reads Jira's longest paragraphs at once", () => {
  const texts = ['a word ', '~a ', '[', '[a]', ' '].map((part) => `a${part.repeat(32_000 / part.length)}b`)
  const content = texts.map((text) => ({ type: 'text', text, marks: [{ type: 'strong' }] }))
  const start = performance.now()
  for (const node of content) adfToMarkdown({ type: 'doc', content: [{ type: 'paragraph', content: [node] }] })
  expect(performance.now() - start).toBeLessThan(2000)
})

it('reads the title of a section that can be folded', () => {
  const content = [{ type: 'paragraph', content: [{ type: 'text', text: 'Error 5' }] }]
  const section = { type: 'expand', attrs: { title: 'Log' }, content }
  expect(adfToMarkdown({ type: 'doc', content: [section] })).toBe('**Log**\n\nError 5')
})

it('reads mentions, emoji, statuses and links to pages', () => {
  const content = [
    { type: 'mention', attrs: { id: '1', text: '@Ada' } },
    { type: 'text', text: ' see ' },
    { type: 'inlineCard', attrs: { url: 'https://a.org/' } },
    { type: 'emoji', attrs: { shortName: ':ok:' } },
    { type: 'status', attrs: { text: 'DONE' } },
  ]
  const text = '@Ada see https://a.org/:ok:DONE'
  expect(adfToMarkdown({ type: 'doc', content: [{ type: 'paragraph', content }] })).toBe(text)
  expect([adfToMarkdown('plain'), adfToMarkdown(null)]).toEqual(['plain', ''])
})
