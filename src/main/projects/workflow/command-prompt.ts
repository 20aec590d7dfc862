/*
 * Builds the text an agent receives before it runs a command, and checks beforehand that the
 * command's own prompt can be found. Assembly collects segments in a fixed order: identity facts,
 * globals, the workflow file, the command's transitions, then the command text with its references
 * expanded. The parts that are absent are left out, and the rest are joined by blank lines. The
 * check and the assembly share one lookup, so they agree on which file counts.
 */
import { readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { ServiceRegistry } from '@main/core/calls/service-registry'
import { commandNameOfPath } from '@shared/command-name'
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
  const segments: string[] = []

  // Without a tab or an open database the prompt simply starts with the next segment.
  if (tabId && needs.connection.isOpen()) {
    segments.push(...(await describeIdentity(needs, { tabId, directoryPath, issueId })))
  }
  const globals = readFileInside(join(resourcesPath, 'ivra'), 'globals.md')
  if (globals !== undefined && !forwardMode) segments.push(globals)

  // With no project directory known for the tab, the agent's own directory serves for both, and
  // findPrompt then looks in one place only.
  const projectDirectory = projectDirectoryOf(needs.connection, tabId ?? '') ?? directoryPath
  const workflow = readWorkflowText(projectDirectory)
  if (workflow && !forwardMode) {
    segments.push(`## Project Workflows Config (workflows.json)\n\n\`\`\`json\n${workflow}\n\`\`\``)
  }
  // Unlike the globals and the workflow text above, the transitions and the command itself are
  // also included in forward mode.
  const transitions = resolveTransitions(workflow ?? '', commandName)
  if (transitions) segments.push(transitions)

  const command = findPrompt({ directoryPath, projectDirectory, resourcesPath }, commandName)
  if (command) {
    // References are expanded before the split, so the templates are looked for in the expanded
    // text. The pieces are joined without a separator, which keeps the command one continuous
    // segment.
    const text = expandReferences(readFileSync(command.path, 'utf8'), resourcesPath)
    const pieces = splitAtTemplates(text, command.ivra, resourcesPath)
    segments.push(pieces.map(({ content }) => content).join(''))
  }
  const prompt = segments.join('\n\n')
  // The path is relative to the agent's directory, so a prompt found only in the project's
  // directory climbs out of the worktree: from /p/.git/tree, a file in /p/.ivra becomes
  // ../../.ivra and so on. It is empty when no prompt was found.
  return {
    prompt: runtime === 'codex' ? forCodex(prompt) : prompt,
    resolvedCommandPath: command ? relative(directoryPath, command.path) : '',
  }
}

interface PromptPlaces {
  /** The agent's worktree. */
  directoryPath: string
  projectDirectory: string
  resourcesPath: string
}

/** A worktree lacks a custom workflow's prompt until that is committed, and then the project's own file counts. */
function findPrompt({ directoryPath, projectDirectory, resourcesPath }: PromptPlaces, commandName: string) {
  // A Set keeps insertion order, so the worktree wins over the project, and equal directories are
  // searched once.
  for (const directory of new Set([directoryPath, projectDirectory])) {
    const ivra = join(directory, '.ivra')
    const path = resolveCommand(ivra, resourcesPath, commandName)
    if (path) return { path, ivra }
  }
  return undefined
}

/**
 * Throws when the prompt that a tab's agent is to follow exists neither in its worktree nor in the project's directory.
 * Without it the agent would start and not know its task.
 */
export function assertPromptExists(
  { connection, resourcesPath }: Pick<PromptNeeds, 'connection' | 'resourcesPath'>,
  { tabId, directoryPath, commandPath }: { tabId: string; directoryPath: string; commandPath: string },
): void {
  const commandName = commandNameOfPath(commandPath)
  const projectDirectory = projectDirectoryOf(connection, tabId) ?? directoryPath
  if (findPrompt({ directoryPath, projectDirectory, resourcesPath }, commandName)) return
  throw new Error(`The prompt .ivra/commands/custom/${commandName}.md does not exist`)
}

/** The prompts are written for Claude Code. */
function forCodex(prompt: string): string {
  // Runs on the joined prompt, so the signature is replaced in every segment, not just in the
  // command text.
  const signed = prompt
    .replaceAll('Co-Authored-By: Claude', 'Co-Authored-By: Codex')
    .replaceAll('noreply@anthropic.com', 'noreply@openai.com')
  return `${signed}\n\n${CODEX_GUIDANCE}`
}

const CODEX_GUIDANCE = `## Codex Runtime Guidance

You are running under the Codex runtime (not Claude Code). Use \`mcp__havrindel__ask_structured_choice\` for any bounded decision points — \`AskUserQuestion\` is not available in this runtime.`
