/*
 * Carries out tools whose arguments or answers need more than being passed on: they rename
 * arguments, combine bridge calls and build the content that the agent gets. Nothing is caught
 * here, so a failed bridge call ends the tool and `executeMcpTool` reports it. That function
 * announces nothing for these tools, which is why `openTrackingPullRequest` does so itself.
 */
import { announce, type LocalTool, showStatus, success } from './tool-call'

interface RenderedDiagram {
  data: string
  mimeType: string
  width: number
  height: number
}

export const askStructuredChoice: LocalTool = async ({ tab_id, question, options }, { callBridge }) => {
  const choices = Array.isArray(options) ? options : []
  const { answers } = (await callBridge('askStructuredChoice', {
    tabId: tab_id,
    questions: [{ question, header: 'Select one', options: choices, multiSelect: false }],
  })) as { answers: Record<string, string> }

  // The bridge returns answers by the text of the question, which must therefore be sent
  // unchanged.
  const selected = answers[String(question)]
  if (choices.some((choice) => choice?.label === selected)) return success({ selected, is_other: false })
  return success({ selected, is_other: true, other_text: selected })
}

/** Claude Code sends the arguments of the tool in question as `input`, other callers as `tool_input`. */
export const askPermission: LocalTool = async ({ tab_id, tool_name, input, tool_input }, { callBridge }) => {
  const { answers } = (await callBridge('askPermission', {
    tabId: tab_id,
    toolName: tool_name,
    input: input ?? tool_input ?? {},
  })) as { answers: Record<string, unknown> }
  const { behavior, updatedInput } = answers
  // Claude Code takes a refusal without a reason for a broken answer.
  const message = answers.message ?? (behavior === 'deny' ? 'The user has refused it.' : undefined)
  // JSON leaves out undefined fields, so an approval without changes becomes just
  // `{"behavior":"allow"}`.
  return success({ behavior, updatedInput, message })
}

export const renderMermaid: LocalTool = async (args, { callBridge }) => {
  const { data, mimeType, width, height } = (await callBridge('renderMermaid', args)) as RenderedDiagram
  return {
    content: [
      { type: 'image', data, mimeType },
      { type: 'text', text: JSON.stringify({ width, height }) },
    ],
  }
}

export const renderAndUploadDiagram: LocalTool = async (args, { callBridge }) => {
  const { markup, filename, issue_number } = args
  const image = (await callBridge('renderMermaid', { markup })) as RenderedDiagram
  const upload = async (name: string, mime_type: string, data: string) => {
    // The arguments come first, so that the full file name replaces the bare one: `deps` becomes
    // `deps.png`.
    const attachment = await callBridge('uploadIssueAttachment', { ...args, data, filename: name, mime_type })
    return (attachment as { url: string }).url
  }
  const png_filename = `${filename}.png`
  const mmd_filename = `${filename}.mmd`
  // The uploads run one after the other. If the second fails, the tool fails although the picture
  // is already attached.
  const png_url = await upload(png_filename, 'image/png', image.data)
  const mmd_url = await upload(mmd_filename, 'text/plain', base64(String(markup)))

  const { data, mimeType, width, height } = image
  const marker = `Diagram source: ${mmd_filename} (attached)`
  const report = { width, height, png_url, mmd_url, issue_number, png_filename, mmd_filename, marker }
  return {
    content: [
      { type: 'image', data, mimeType },
      { type: 'text', text: JSON.stringify(report) },
    ],
  }
}

export const openTrackingPullRequest: LocalTool = async (args, context) => {
  const { issue_number, issue_body, pr_title: title, head, base, pr_body, status_message } = args
  // Keeps what names the project, and holds back the rest: the two calls use `body` for different
  // texts.
  const place = Object.fromEntries(Object.entries(args).filter(([key]) => PLACE.has(key)))
  // Awaited first, so that no pull request is opened if this call fails. If `createPr` fails, the
  // issue keeps its new body.
  await context.callBridge('editIssue', { ...place, issue_number, body: issue_body })
  const created = await context.callBridge('createPr', { ...place, issue_number, title, head, base, body: pr_body })

  const { number, url = '' } = created as { number?: unknown; url?: string }
  if (context.tabId && typeof number === 'number') {
    announce(context, 'associatePr', { tab_id: context.tabId, number, url })
  }
  // Comes after both calls, so the windows show no status for a pull request that could not be
  // opened.
  showStatus(context, context.tabId, status_message)
  return success(created)
}

/** The arguments that say which project, tracker and tab a call is for. */
const PLACE = new Set([
  'provider',
  'project_key',
  'site',
  'team_id',
  'team_key',
  'tab_id',
  'repository_window_id',
  'label',
])

function base64(plain: string): string {
  // `btoa` takes no character above 255, so the text is first turned into UTF-8 bytes with one
  // character for each: "Ä" becomes the two bytes 195 and 132.
  return btoa(Array.from(new TextEncoder().encode(plain), (byte) => String.fromCharCode(byte)).join(''))
}
