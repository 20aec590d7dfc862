import { Button, Divider, Group, Stack, Text } from '@mantine/core'
import { parseEpicBranch } from '@shared/epic-branch'
import { issuesInBranch } from '@shared/issue-branch'
import type { TrackerParams } from '@shared/issues'
import { type CreatedPullRequest, isMerged, type PrFlowRequest, type PrFlowRun } from '@shared/pull-requests'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { keyPrefixOf } from '@shared/trackers'
import { type AgentTab, hasOwnPr, useBoardStore, useGitStatusStore, useSettingsStore } from '@ui/project'
import { useTabViewStore } from '@ui/session/conversation'
import { refreshQuietly } from '@ui/session/launch'
import { workingDirectoryOf } from '@ui/session/tabs'
import { openInBrowser } from '@ui/shell'
import { ArrowUpRight } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { hasLiveSession } from '../../tasks/card-texts'
import { type Hosting, hostingOf, useHosting, webPageOf } from '../pull-request/hosting'
import { trackingIssueOf } from '../pull-request/tracking-issue'
import { createPrDescriptionPrompt, updatePrDescriptionPrompt } from './description-prompts'
import { FlowForm, RetryButtons } from './flow-form'
import { buildPrFlowSteps } from './flow-steps'
import { closePrFlow, type PrFlowMode, startPrFlow } from './pr-flows'
import { StepList } from './step-list'

const PR_FLOW_COUNTDOWN_SECONDS = 5

interface Props {
  tab: AgentTab
  mode: PrFlowMode
  run: PrFlowRun | undefined
}

/** The dialog's form, then the steps of the flow, and at the end the question who writes the description. */
export function PrFlowContent({ tab, mode, run }: Props) {
  const ownHosting = useHosting()
  const hosting = mode === 'create' ? ownHosting : hostingOf(ownHosting, tab.pullRequest?.details)
  const tracker = useBoardStore((board) => board.trackerParams)
  const isSandboxed = useSettingsStore(({ repo }) => repo?.runtimeTarget === RuntimeTarget.DOCKER_SANDBOX)
  const { progress = [], outcome } = run ?? {}
  const failure = outcome?.kind === 'failed' ? outcome.message : undefined
  const steps = buildPrFlowSteps({ mode, hasRemotes: hosting.hasRemotes, isSandboxed, progress, failure })
  const details = tab.pullRequest?.details
  const branch = useGitStatusStore(({ statuses }) => statuses.get(workingDirectoryOf(tab))?.branch ?? '')
  // What follows a merge is new work.
  const hasIssue = Boolean(tab.dispatchedIssueNumber) || isNamedAfterIssue(branch, tracker)
  const isForIssue = hasIssue && !(details && isMerged(details) && hasOwnPr(tab))
  const stepList = <StepList steps={steps} isRunning={!outcome && !steps.some(({ status }) => status === 'error')} />

  const close = () => closePrFlow(tab.id)
  const start = (request: PrFlowRequest) => startPrFlow(tab, request)
  const form = { mode, tracker, issueKey: issueKeyOf(tab, tracker), isForIssue, onSubmit: start, onClose: close }
  if (!run) return <FlowForm {...form} />
  if (outcome?.kind === 'done') {
    return <Finished tab={tab} hosting={hosting} created={outcome.created} stepList={stepList} />
  }
  // A retry makes no second commit, so another message would change nothing.
  const isCommitted = steps.some(({ id, status }) => id === 'commit' && (status === 'done' || status === 'skipped'))
  return (
    <Stack gap="lg">
      {stepList}
      {outcome &&
        (isCommitted ? (
          <RetryButtons autoFocus onClick={() => start(run.request)} onClose={close} />
        ) : (
          <FlowForm {...form} failed={run.request} />
        ))}
    </Stack>
  )
}

/** The agent of a worker's tab has ended, or an earlier attempt has made the issue. */
const isNamedAfterIssue = (branch: string, tracker: TrackerParams | null) =>
  issuesInBranch(branch, keyPrefixOf(tracker) || 'ISSUE').length > 0 && !parseEpicBranch(branch).isEpicSubtaskPr

function issueKeyOf(tab: AgentTab, tracker: TrackerParams | null) {
  const number = trackingIssueOf(tab)
  if (!number) return undefined
  const prefix = keyPrefixOf(tracker)
  return prefix ? `${prefix}-${number}` : String(number)
}

interface FinishedProps {
  tab: AgentTab
  hosting: Hosting
  /** Undefined after an update. */
  created: CreatedPullRequest | undefined
  stepList: ReactNode
}

/** Asks who writes the description. */
function Finished(props: FinishedProps) {
  const { tab, hosting, created, stepList } = props
  const isLocalTracker = useBoardStore((board) => board.trackerParams?.provider === 'local')
  const isLocalHost = hosting.provider === 'local'
  const prNumber = created?.prNumber ?? tab.pullRequest?.number ?? 0
  const [chosenPhase, setPhase] = useState(prNumber ? 'decision' : 'manual')
  // Without an agent there is nobody else to write it.
  const phase = chosenPhase === 'decision' && !hasLiveSession(tab) ? 'manual' : chosenPhase
  const hasNewIssue = created && !created.isKnownIssue
  const subject = hasNewIssue ? 'PR description and issue body' : 'PR description'

  function letAgentWrite() {
    const branch = tab.pullRequest?.details?.baseRefName || hosting.baseBranch || 'main'
    const base = isLocalHost ? branch : `origin/${branch}`
    const prompt = hasNewIssue ? createPrDescriptionPrompt(created, base) : updatePrDescriptionPrompt(prNumber, base)
    WindowBridge.sdk.send(tab.id, prompt)
    useTabViewStore.getState().setPrWriting(tab.id, true)
    setPhase('countdown')
  }

  if (phase === 'countdown') return <Countdown subject={subject} onEnd={() => closePrFlow(tab.id)} />
  return (
    <Stack gap="md">
      {stepList}
      <Divider />
      {phase === 'manual' ? (
        <Manual {...props} prNumber={prNumber} isLocalTracker={isLocalTracker} />
      ) : (
        <>
          <div>
            <Text>Would you like the agent to write the {subject}?</Text>
            <Text size="xs" c="yellow" mt={4}>
              ⚠ Token usage scales with diff size.
            </Text>
          </div>
          <Group justify="flex-end" gap="sm">
            <Button variant="default" onClick={() => (isLocalHost ? closePrFlow(tab.id) : setPhase('manual'))}>
              {isLocalHost ? 'No' : "No, I'll handle it"}
            </Button>
            <Button onClick={letAgentWrite}>Yes, let the agent write it</Button>
          </Group>
        </>
      )}
    </Stack>
  )
}

function Countdown({ subject, onEnd }: { subject: string; onEnd(): void }) {
  const end = useEffectEvent(onEnd)
  const [secondsLeft, setSecondsLeft] = useState(PR_FLOW_COUNTDOWN_SECONDS)
  useEffect(() => {
    const began = Date.now()
    const timer = setInterval(() => {
      const left = PR_FLOW_COUNTDOWN_SECONDS - (Date.now() - began) / 1000
      if (left > 0) setSecondsLeft(Math.ceil(left))
      else end()
    }, 100)
    return () => clearInterval(timer)
  }, [])
  return (
    <>
      <Text>The agent is updating your {subject}.</Text>
      <Text c="dimmed">Your PR view will refresh automatically when done.</Text>
      <Button variant="default" className="tabular" mt="lg" fullWidth autoFocus onClick={onEnd}>
        Closing in {secondsLeft}s
      </Button>
    </>
  )
}

function Manual(props: FinishedProps & { prNumber: number; isLocalTracker: boolean }) {
  const { tab, hosting, created, prNumber, isLocalTracker } = props
  const [isFinishing, setIsFinishing] = useState(false)
  const { trackerParams, getIssueUrl } = useBoardStore.getState()
  const issueNumber = created?.issueNumber ?? trackingIssueOf(tab) ?? 0
  const issueUrl = !isLocalTracker && (created?.issueUrl || (issueNumber > 0 && getIssueUrl(issueNumber)))
  const prUrl = hosting.provider !== 'local' && (created ? created.prUrl : tab.pullRequest?.url)

  async function finish() {
    setIsFinishing(true)
    await refreshQuietly(tab.id)
    closePrFlow(tab.id)
  }

  return (
    <>
      <Text>
        {prNumber === 0
          ? 'Your tracking issue and branch are ready.'
          : issueUrl || prUrl
            ? 'Your PR is up to date. Edit the description and issue body manually:'
            : 'Your PR is up to date.'}
      </Text>
      {(issueUrl || prUrl) && (
        <Group grow gap="sm">
          {issueUrl && (
            <LinkButton url={issueUrl}>Edit issue {created?.issueKey ?? issueKeyOf(tab, trackerParams)}</LinkButton>
          )}
          {prUrl && <LinkButton url={webPageOf(prUrl)}>Edit PR #{prNumber}</LinkButton>}
        </Group>
      )}
      {prUrl && (
        <Text size="xs" c="dimmed">
          Click "I'm done" to refresh the PR view automatically.
        </Text>
      )}
      <Button fullWidth autoFocus loading={isFinishing} onClick={finish}>
        I'm done
      </Button>
    </>
  )
}

function LinkButton({ url, children }: { url: string; children: ReactNode }) {
  return (
    <Button variant="default" rightSection={<ArrowUpRight size={14} />} onClick={() => openInBrowser(url)}>
      {children}
    </Button>
  )
}
