/*
 * Runs tools through `executeMcpTool` with a bridge made of prepared answers, and compares both
 * what the agent gets and which calls the bridge received, in their order. `callTool` builds a new
 * call log for each run, so that the cases share no state. The helpers below it build the expected
 * content and announcements. The cases cover plain answers, shortened lists, announcements to
 * windows, and tools that make their own bridge calls.
 */
import { describe, expect, it } from 'vitest'
import { executeMcpTool } from './execute-tool'
import type { ToolContent } from './tool-call'

type Fields = Record<string, unknown>

/** Calls a tool from tab t1, and gives its result with every call that reached the bridge. */
async function callTool(name: string, args: Fields = {}, answers: Fields = {}, connected = true) {
  const calls: [string, Fields][] = []
  const result = await executeMcpTool(
    name,
    { tab_id: 't1', ...args },
    {
      connected,
      tabId: 't1',
      async callBridge(method, params) {
        // The call is noted before anything can fail or wait. Refused calls are therefore in the
        // list too, and so are announcements, which nobody awaits, by the time the result is
        // there.
        calls.push([method, params])
        // A method without a prepared answer gives undefined, which the agent sees as
        // `{"ok":true}`.
        const answer = answers[method]
        if (answer instanceof Error) throw answer
        return answer
      },
    },
  )
  return { ...result, calls }
}

const text = (value: string): ToolContent[] => [{ type: 'text', text: value }]
/**
 * Has the same indentation as `success`, since contents are compared as texts: spaces and the
 * order of keys count.
 */
const json = (value: unknown) => text(JSON.stringify(value, null, 2))
const status = (message: string) => [
  'tellIvra',
  { tabId: 't1', type: 'ivra.v1.statusUpdate', body: { message, branch: '', cwd: '' } },
]
const associatePr = (number: number, url: string) => ['associatePr', { tab_id: 't1', number, url }]

// The long answer has 4,000,000 letters and two quotes in JSON, so rounding up to whole millions
// gives 5. The BigInt makes `JSON.stringify` throw after the bridge has answered, and that too
// must reach the agent as a result.
it.each([
  { what: 'an object', answer: { a: 1 }, result: { content: text('{\n  "a": 1\n}') } },
  { what: 'a text', answer: 'diff\n', result: { content: text('"diff\\n"') } },
  { what: 'nothing', answer: undefined, result: { content: text('{"ok":true}') } },
  {
    what: 'a failure',
    answer: new Error('No such issue'),
    result: { content: text('Error: No such issue'), isError: true },
  },
  { what: 'a refusal', answer: { __mcpToolError: 'Taken' }, result: { content: text('Taken'), isError: true } },
  {
    what: 'more than agents take',
    answer: 'ü'.repeat(4e6),
    result: { content: text(expect.stringContaining('too long for you: 5 million characters')), isError: true },
  },
  { what: 'what is no JSON', answer: 1n, result: { content: text(expect.stringContaining('BigInt')), isError: true } },
])('tells the agent when the bridge answers with $what', async ({ answer, result }) => {
  const args = { issue_number: 7 }
  const calls = [['getIssue', { tab_id: 't1', ...args }]]
  expect(await callTool('get_issue', args, { getIssue: answer })).toEqual({ ...result, calls })
})

describe('an answer that is too long for Claude Code or OpenCode', () => {
  // About 3,000 bytes in JSON, where each line break takes two characters. Ten such issues stay
  // below the limit of 50,000 bytes, a hundred come to some 300,000.
  const body = `## Goal\n\nGuests keep their basket.\n${'More\n'.repeat(500)}`
  // Numbers run from 0 upwards, so the newest issue comes last. In indented JSON an issue takes 8
  // lines, 3 of them for its labels: 300 short ones exceed 2000 lines with labels (2402) and fit
  // without (1502).
  const issuesOf = (count: number, text = body) =>
    Array.from({ length: count }, (_, number) => ({ number, title: 'Basket', body: text, labels: ['ivra'] }))
  // Two more lines for each issue. Without labels, 280 issues take 7 lines each and fit with 1962.
  // For 390 that would be 2732, and still 2342 without bodies, so `state` goes as well and 5 lines
  // each make 1952.
  const kept = { state: 'closed', isFromOutsider: true }
  // The heading is skipped, and the mark shows that more text follows. A body that is one short
  // line stays as it is, without the mark.
  const firstLine = 'Guests keep their basket. [shortened]'

  it.each([
    { what: 'a short list', answer: issuesOf(10), shown: issuesOf(10) },
    { what: 'a long list', answer: issuesOf(100), shown: issuesOf(100, firstLine) },
    {
      what: 'a list with many lines',
      answer: issuesOf(300, 'A form'),
      shown: issuesOf(300, 'A form').map(({ labels, ...issue }) => issue),
    },
    {
      what: 'a list in letters of several bytes',
      answer: issuesOf(100, `Цена\n${'жук '.repeat(80)}`),
      shown: issuesOf(100, 'Цена [shortened]'),
    },
    {
      what: 'a long list of texts with long lines, as written in a browser',
      answer: issuesOf(100, `## Goal\r\n\r\n${'x'.repeat(900)}\r\n`).concat(issuesOf(1, 'x'.repeat(900))),
      shown: issuesOf(100, `${'x'.repeat(200)} [shortened]`).concat(issuesOf(1, `${'x'.repeat(200)} [shortened]`)),
    },
    {
      what: 'a longer list',
      answer: issuesOf(280).map((issue) => ({ ...issue, ...kept })),
      shown: issuesOf(280).map(({ number, title }) => ({ number, title, body: firstLine, ...kept })),
    },
    {
      what: 'the pull requests of half a year',
      answer: issuesOf(180, 'x'.repeat(200)).map((pr) => ({ ...pr, state: 'open', head: 'task', base: 'main' })),
      shown: issuesOf(180).map(({ number, title }) => ({ number, title, state: 'open', head: 'task', base: 'main' })),
    },
    {
      what: 'a very long list',
      answer: issuesOf(390).map((issue) => ({ ...issue, ...kept })),
      shown: issuesOf(390).map(({ number, title }) => ({ number, title, isFromOutsider: true })),
    },
    { what: 'comments', answer: [{ id: 1, body: body.repeat(30) }], shown: [{ id: 1, body: body.repeat(30) }] },
  ])('keeps as much as possible of $what', async ({ answer, shown }) => {
    const { content } = await callTool('list_issues_by_status', {}, { listIssuesByStatus: answer })
    expect(content).toEqual(json(shown))
  })

  // With number and title an issue takes 4 lines. The two brackets and the note add 3, so 499
  // issues make 1999 lines and one more would pass 2000.
  it.each([2000, 8000])('has the newest of %i issues, and says how many are missing', async (count) => {
    const { content } = await callTool('list_issues_by_status', {}, { listIssuesByStatus: issuesOf(count) })
    const shown = content[0]?.type === 'text' ? content[0].text : ''
    expect([shown.length < 50_000, shown.split('\n').length]).toEqual([true, 1999])
    const [newest, ...others] = JSON.parse(shown)
    expect(newest).toEqual({ number: count - 1, title: 'Basket' })
    // `others` lacks the newest issue but has the note, so its length of 499 equals the number of
    // issues shown. Of 2000 issues, 1501 are left out.
    expect(others.at(-1)).toContain(`${count - others.length} older ones are left out.`)
  })

  // The diff has 100,000 characters, too many to be shown whole but far from the 3,000,000 at
  // which an answer is refused. It comes as it is, since JSON would make it a single line with
  // escaped quotes.
  it('has the lines of a diff, so that the agent can read it from a file in parts', async () => {
    const { content } = await callTool('get_pr_diff', {}, { getPrDiff: '+"a"\n'.repeat(20_000) })
    expect(content).toEqual(text('+"a"\n'.repeat(20_000)))
  })
})

it('answers without the bridge when there is no such tool or no connection', async () => {
  const failed = (message: string) => ({ content: text(message), isError: true, calls: [] })
  const offline = 'Error: Not connected to Havrindel. Please ensure the app is running.'
  // Every plain object inherits a `constructor`, so this name would be found if tools were looked
  // up as keys of an object.
  expect(await callTool('constructor')).toEqual(failed('Unknown tool: constructor'))
  for (const name of ['get_issue', 'render_mermaid'])
    expect(await callTool(name, {}, {}, false)).toEqual(failed(offline))
})

describe('what windows learn of a call', () => {
  const created = { number: 5, url: 'https://example.com/5' }
  // No message, an empty one or a refused call shows no status. A draft is not associated with the
  // tab, and a pull request that was edited or read carries `was_read`, unlike a new one. Where no
  // address is known, the text is empty.
  it.each([
    { tool: 'close_issue', args: { status_message: 'Done' }, told: [status('Done')] },
    { tool: 'close_issue', args: { status_message: '' }, told: [] },
    { tool: 'im_finished_ivra', args: { status_message: 'Done' }, told: [] },
    { tool: 'close_issue', args: { status_message: 'Done' }, answer: { __mcpToolError: 'No' }, told: [] },
    {
      tool: 'quick_create_issue',
      args: { title: 'Bug', status_message: 'Planned' },
      answer: created,
      told: [status('Planned'), ['associateIssue', { tab_id: 't1', number: 5, title: 'Bug' }]],
    },
    { tool: 'create_pr', args: { draft: false }, answer: created, told: [associatePr(5, created.url)] },
    { tool: 'create_pr', args: { draft: true }, answer: created, told: [] },
    {
      tool: 'edit_pr',
      args: { pr_number: 6 },
      told: [['associatePr', { tab_id: 't1', number: 6, url: '', was_read: true }]],
    },
    {
      tool: 'get_pr_details',
      args: { pr_number: 6 },
      answer: { ...created, headRefName: 'a' },
      told: [['associatePr', { tab_id: 't1', number: 6, url: created.url, was_read: true, head: 'a' }]],
    },
  ])('$tool with $args and the answer $answer', async ({ tool, args, answer, told }) => {
    // Derives the bridge method from the tool's name: `quick_create_issue` becomes
    // `quickCreateIssue`.
    const method = tool.replace(/_(.)/g, (_, letter) => letter.toUpperCase())
    // `tellIvra` fails in each case, which shows that a lost status neither stops the
    // announcements after it nor surfaces as an unhandled rejection.
    const { calls } = await callTool(tool, args, { [method]: answer, tellIvra: new Error('No window') })
    // The first call is the tool's own; what follows are the announcements.
    expect(calls.slice(1)).toEqual(told)
  })
})

describe('questions to the user', () => {
  const options = [{ label: 'Red', description: '' }]
  // An answer that matches no label counts as the user's own words and comes back as `other_text`
  // too.
  it.each([
    { answer: 'Red', result: { selected: 'Red', is_other: false } },
    { answer: 'Blue', result: { selected: 'Blue', is_other: true, other_text: 'Blue' } },
  ])('the choice $answer', async ({ answer, result }) => {
    const question = 'Which?'
    const { content, calls } = await callTool(
      'ask_structured_choice',
      { question, options },
      { askStructuredChoice: { answers: { [question]: answer } } },
    )
    // Answers are keyed by the text of the question, so the prepared answer must use the same text
    // as the arguments.
    expect(content).toEqual(json(result))
    const asked = { question, header: 'Select one', options, multiSelect: false }
    expect(calls).toEqual([['askStructuredChoice', { tabId: 't1', questions: [asked] }]])
  })

  it.each([
    {
      name: 'input',
      answers: { message: 'No', behavior: 'deny', extra: 1 },
      result: { behavior: 'deny', message: 'No' },
    },
    { name: 'input', answers: { behavior: 'deny' }, result: { behavior: 'deny', message: 'The user has refused it.' } },
    { name: 'tool_input', answers: { behavior: 'allow' }, result: { behavior: 'allow' } },
  ])('a permission for what comes as $name, answered with $answers', async ({ name, answers, result }) => {
    // The computed key sends the same command once as `input` and once as `tool_input`; the bridge
    // must get it as `input` both times.
    const args = { tool_name: 'Bash', [name]: { command: 'ls' } }
    const { content, calls } = await callTool('havrindel_permission', args, { askPermission: { answers } })
    // Fields other than the three known ones, such as `extra`, are dropped. A missing
    // `updatedInput` leaves no trace in the JSON, and `behavior` stands before `message` whatever
    // the order of the answer.
    expect(content).toEqual(json(result))
    expect(calls).toEqual([['askPermission', { tabId: 't1', toolName: 'Bash', input: { command: 'ls' } }]])
  })
})

it('attaches picture and source of a diagram to the issue', async () => {
  const image = { data: 'UE5H', mimeType: 'image/png', width: 30, height: 20 }
  // The Ä is one character but two bytes in UTF-8, so the expected source below differs from what
  // `btoa` would make of the bare text.
  const args = { markup: 'graph TD; Ä-->B', issue_number: 7, filename: 'deps' }
  const answers = { renderMermaid: image, uploadIssueAttachment: { url: 'files/1' } }
  const { content, calls } = await callTool('render_and_upload_diagram', args, answers)

  const upload = { tab_id: 't1', ...args }
  const source = Buffer.from(args.markup).toString('base64')
  // One picture is rendered and then attached before its source. Both uploads carry the original
  // arguments, with `filename` replaced by the full name.
  expect(calls).toEqual([
    ['renderMermaid', { markup: args.markup }],
    ['uploadIssueAttachment', { ...upload, data: 'UE5H', filename: 'deps.png', mime_type: 'image/png' }],
    ['uploadIssueAttachment', { ...upload, data: source, filename: 'deps.mmd', mime_type: 'text/plain' }],
  ])
  expect(content[0]).toEqual({ type: 'image', data: 'UE5H', mimeType: 'image/png' })
  expect(JSON.parse((content[1] as { text: string }).text)).toEqual({
    width: 30,
    height: 20,
    png_url: 'files/1',
    mmd_url: 'files/1',
    issue_number: 7,
    png_filename: 'deps.png',
    mmd_filename: 'deps.mmd',
    marker: 'Diagram source: deps.mmd (attached)',
  })
})

// The arguments are checked before the first bridge call. Otherwise the issue would already have
// its new body when the pull request is refused.
it('changes no tracking issue when arguments for its pull request are missing', async () => {
  const { content, calls } = await callTool('tracking_pr', { issue_number: 7, issue_body: 'Why' })
  expect({ content, calls }).toEqual({ content: text('Error: pr_title is missing'), calls: [] })
})

it('writes a tracking issue and opens its pull request for the same project', async () => {
  const place = { tab_id: 't1', project_key: 'PROJ' }
  const pullRequest = { title: 'PROJ-7 - Pay', head: 'pay', base: 'main' }
  // The tool takes the title as `pr_title`, while the bridge expects `title`.
  const { title: pr_title, ...branches } = pullRequest
  const created = { number: 9, url: 'u' }
  const { content, calls } = await callTool(
    'tracking_pr',
    { ...place, ...branches, pr_title, issue_number: 7, issue_body: 'Why', pr_body: 'What', status_message: 'Open' },
    { createPr: created },
  )
  expect(content).toEqual(json(created))
  // The arguments that name the project go into both calls, but neither gets the other's text or
  // the status message. Both texts arrive as `body`.
  expect(calls).toEqual([
    ['editIssue', { ...place, issue_number: 7, body: 'Why' }],
    ['createPr', { ...place, ...pullRequest, issue_number: 7, body: 'What' }],
    associatePr(9, 'u'),
    status('Open'),
  ])
})
