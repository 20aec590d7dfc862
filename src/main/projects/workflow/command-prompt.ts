import { readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { GetIvraCommandPromptRequest } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { projectDirectoryOf, readWorkflowText } from '../records/load-workflow'
import { expandReferences, resolveCommand, splitAtTemplates } from './command-file'
import { readFileInside } from './file-inside'
import { describeIdentity, type IdentityNeeds } from './identity'
import { resolveTransitions } from './transitions'

interface PromptNeeds extends IdentityNeeds {
  registry: ServiceRegistry
  resourcesPath: string
}

/** Puts together everything that an agent is told before it runs a command. */
export async function assembleCommandPrompt(
  needs: PromptNeeds,
  request: GetIvraCommandPromptRequest,
): Promise<{ prompt: string; resolvedCommandPath: string }> {
  const { resourcesPath } = needs
  const { directoryPath, commandName, tabId, issueId, forwardMode, runtime } = request
  const ivra = join(directoryPath, '.ivra')
  const segments: string[] = []

  if (tabId && needs.connection.isOpen()) {
    segments.push(...(await describeIdentity(needs, { tabId, directoryPath, issueId })))
  }
  const globals = readFileInside(join(resourcesPath, 'ivra'), 'globals.md')
  if (globals !== undefined && !forwardMode) segments.push(globals)

  const workflow = readWorkflowText(projectDirectoryOf(needs.connection, tabId ?? '') ?? directoryPath)
  if (workflow && !forwardMode) {
    segments.push(`## Project Workflows Config (workflows.json)\n\n\`\`\`json\n${workflow}\n\`\`\``)
  }
  const transitions = resolveTransitions(workflow ?? '', commandName)
  if (transitions) segments.push(transitions)

  const command = resolveCommand(ivra, resourcesPath, commandName)
  if (command) {
    const text = expandReferences(readFileSync(command, 'utf8'), resourcesPath)
    const pieces = splitAtTemplates(text, ivra, resourcesPath)
    segments.push(pieces.map(({ content }) => content).join(''))
  }
  const prompt = segments.join('\n\n')
  return {
    prompt: runtime === 'codex' ? forCodex(prompt) : prompt,
    resolvedCommandPath: command ? relative(directoryPath, command) : '',
  }
}

/** The prompts are written for Claude Code. */
function forCodex(prompt: string): string {
  const signed = prompt
    .replaceAll('Co-Authored-By: Claude', 'Co-Authored-By: Codex')
    .replaceAll('noreply@anthropic.com', 'noreply@openai.com')
  return `${signed}\n\n${CODEX_GUIDANCE}`
}

const CODEX_GUIDANCE = `## Codex Runtime Guidance

You are running under the Codex runtime (not Claude Code). Use \`mcp__havrindel__ask_structured_choice\` for any bounded decision points — \`AskUserQuestion\` is not available in this runtime.`
