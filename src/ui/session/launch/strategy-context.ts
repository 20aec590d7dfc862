import type { ChatAttachment } from '@shared/chat-attachments'
import type { PullRequestRef } from '@shared/pull-requests'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { useBoardStore } from '@ui/project'
import { useIvraCapabilitiesStore } from '@ui/shell'
import { appendMessage, askLocalQuestion, createIvraMessage, createUserMessage } from '../conversation'
import type { StartupStrategyContext, StrategyChoice, StrategyOption } from '../strategies'
import { log } from '../tabs'
import { tellKeptWork } from './prepare-worktree'

export interface StrategyRun {
  tabId: string
  cwd: string
  issueId?: number
  /** A worker's or reviewer's launch, a new command tab ("cold"), or a running session that changes its command. */
  path: 'persistent' | 'cold' | 'forward'
  /** Once it has fired, the strategy can no longer change the worktree or write to the chat. */
  signal: AbortSignal
  /** The tab will show a terminal, not its chat. */
  isSilent?: boolean
  forwarded?: boolean
  initialMessage?: string
  initialAttachments?: ChatAttachment[]
  launchCommand?(command: string): void
  /** Whether the agent is still to work on the issue. */
  isStillWanted?(): Promise<boolean>
}

export async function createStrategyContext(run: StrategyRun): Promise<StartupStrategyContext> {
  const { tabId, cwd, issueId, path, signal, forwarded, initialMessage } = run
  const canWrite = () => !run.isSilent && !signal.aborted
  const requestFor = ({ prNumber, isLocal }: PullRequestRef) => {
    return { worktree_path: cwd, pr_number: prNumber, tab_id: tabId, is_local: isLocal }
  }
  return {
    tabId,
    worktreePath: cwd,
    issueId,
    forwarded,
    initialMessage,
    hasAttachments: Boolean(run.initialAttachments?.length),
    base: await WindowBridge.git.getWorkBase(cwd),
    hasGuardrails: useIvraCapabilitiesStore.getState().honoredCapabilityLevel >= CapabilityLevel.GUARDRAILS,

    emitMessage(text, severity, showSender) {
      if (canWrite()) appendMessage(tabId, createIvraMessage(text, severity, showSender))
    },
    emitUserMessage(text) {
      if (canWrite() && path !== 'persistent') appendMessage(tabId, createUserMessage(text, run.initialAttachments))
    },
    async askChoice(question, options) {
      signal.throwIfAborted()
      if (path === 'persistent') throw new Error(`Not available for ${run.isSilent ? 'PTY ' : ''}persistent tabs`)
      return path === 'cold' ? askInChat(tabId, question, options) : { label: '', isOther: true, text: '' }
    },
    launchCommand(command) {
      if (!signal.aborted) run.launchCommand?.(command)
    },

    async exec(program, args) {
      signal.throwIfAborted()
      const cancel = () => WindowBridge.startup.cancelTransfer(cwd)
      signal.addEventListener('abort', cancel)
      const result = await WindowBridge.startup.exec(cwd, program, args)
      signal.removeEventListener('abort', cancel)
      if (result.exitCode !== 0 && !signal.aborted) {
        log('warn', 'session/launch', `"${program} ${args.join(' ')}" failed in ${cwd}: ${result.stderr}`)
      }
      return result
    },
    keepBranchTip: async (branch) => tellKeptWork(tabId, await WindowBridge.git.keepBranchTip(cwd, branch)),

    async findPrForIssue(issueNumber) {
      const { trackerParams } = useBoardStore.getState()
      return trackerParams && WindowBridge.tracker.findPrForIssue({ ...trackerParams, issueNumber, cwd })
    },
    async getIssue(issueNumber) {
      const { trackerParams } = useBoardStore.getState()
      if (!trackerParams) throw new Error('Tracker params not available')
      return WindowBridge.tracker.getIssue({ ...trackerParams, issueNumber })
    },
    getPrDetails: (pr) => WindowBridge.tracker.getPrDetails(requestFor(pr)),
    getPrDiff: (pr) => WindowBridge.tracker.getPrDiff(requestFor(pr)),
  }
}

async function askInChat(tabId: string, question: string, options: StrategyOption[]): Promise<StrategyChoice> {
  const answers = await askLocalQuestion(tabId, { question, header: '', options, multiSelect: false })
  const [text = ''] = Object.values(answers)
  const isOption = options.some(({ label }) => label === text)
  return isOption ? { label: text, isOther: false } : { label: '', isOther: true, text }
}
