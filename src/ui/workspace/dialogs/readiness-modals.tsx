import { Anchor, Button, Center, Group, Loader, Modal, Stack, Text, TextInput } from '@mantine/core'
import { isRemoteTracker, type RemoteTrackerKind, TRACKERS } from '@shared/trackers'
import { type ProjectOfWindow, useSettingsStore } from '@ui/project'
import { handleCredentialCancel, handleOpenScmSettings, handleOpenTrackerSettings } from '@ui/session/dialogs'
import { openInBrowser, tellFailure } from '@ui/shell'
import { ExternalLink } from 'lucide-react'
import type { FormEvent, ReactNode } from 'react'
import { ProgramsModal } from '../programs/programs-modal'

const GITHUB_LOGIN_URL =
  'https://docs.github.com/en/authentication/keeping-your-account-and-data-secure/managing-your-personal-access-tokens'

const TRACKER_GUIDES: Record<RemoteTrackerKind, { loginUrl: string; product: string; guideUrl: string }> = {
  github: {
    loginUrl: GITHUB_LOGIN_URL,
    product: 'GitHub Projects',
    guideUrl: 'https://docs.github.com/en/issues/planning-and-tracking-with-projects',
  },
  jira: {
    loginUrl: 'https://support.atlassian.com/atlassian-account/docs/manage-api-tokens-for-your-atlassian-account/',
    product: 'Jira',
    guideUrl: 'https://developer.atlassian.com/cloud/jira/platform/basic-auth-for-rest-apis/',
  },
  linear: {
    loginUrl: 'https://linear.app/docs/security-and-access',
    product: 'Linear',
    guideUrl: 'https://linear.app/docs/api-and-webhooks',
  },
}

/** Asks for what agents cannot work without, one thing at a time. */
export function ReadinessModals({ readiness, vcsUsername }: Pick<ProjectOfWindow, 'readiness' | 'vcsUsername'>) {
  const { needsVcsUsername, needsTrackerCredential, needsScmCredential, trackerProvider, scmProvider } = readiness
  const { areAccountsUnreadable } = readiness
  const problem = areAccountsUnreadable ? 'your accounts cannot be read' : 'no credential is configured'
  const guide = isRemoteTracker(trackerProvider) && { ...TRACKERS[trackerProvider], ...TRACKER_GUIDES[trackerProvider] }
  const isScmDeclined = useSettingsStore(({ repo }) => repo?.scmCredentialDeclined)
  const asksForScm = needsScmCredential && !isScmDeclined
  const declineScmCredential = useSettingsStore((state) => state.declineScmCredential)
  return (
    <>
      <BlockingModal opened={needsVcsUsername} title="VCS username">
        <Text>
          Agents need your version control username to identify themselves in commits, branches, and issue comments.
        </Text>
        <UsernameForm {...vcsUsername} />
      </BlockingModal>

      <BlockingModal opened={needsTrackerCredential && !needsVcsUsername} title="Issue tracker credential required">
        <Text>
          This repository uses <b>{trackerProvider}</b> as its issue tracker, but {problem}. Agents need this credential
          to manage issues and project boards.
        </Text>
        <Text>Open Settings to {areAccountsUnreadable ? 'see why' : 'add your personal access token'}.</Text>
        {guide && (
          <LearnAbout>
            <Link url={guide.loginUrl}>{guide.name} login</Link> or{' '}
            <Link url={guide.guideUrl}>connecting to {guide.product}</Link>
          </LearnAbout>
        )}
        <CredentialButtons onOpenSettings={handleOpenTrackerSettings} />
      </BlockingModal>

      <BlockingModal
        opened={asksForScm && !needsTrackerCredential && !needsVcsUsername}
        title="Source control credential required"
      >
        <Text>
          This repository has a <b>{scmProvider}</b> remote, but {problem}. Agents need this credential to create and
          manage pull requests there.
        </Text>
        <Text>Open Settings to {areAccountsUnreadable ? 'see why' : 'connect your account'}.</Text>
        {!areAccountsUnreadable && (
          <Text>
            Without an account, pull requests are kept in Ivra and merged into your local branch, which you push
            yourself. You can connect one later.
          </Text>
        )}
        {scmProvider === 'github' && (
          <LearnAbout>
            <Link url={GITHUB_LOGIN_URL}>GitHub login</Link>
          </LearnAbout>
        )}
        <CredentialButtons onOpenSettings={handleOpenScmSettings}>
          <Button
            variant="default"
            onClick={() => declineScmCredential().catch(tellFailure('Your choice could not be saved'))}
          >
            Continue Without Account
          </Button>
        </CredentialButtons>
      </BlockingModal>

      <ProgramsModal isHeldBack={needsVcsUsername || needsTrackerCredential || asksForScm} />
    </>
  )
}

function BlockingModal({ opened, title, children }: { opened: boolean; title: string; children: ReactNode }) {
  return (
    <Modal opened={opened} title={title} withCloseButton={false} onClose={() => {}}>
      <Stack gap="md">{children}</Stack>
    </Modal>
  )
}

function UsernameForm({ input, setInput, resolving, saving, save }: ProjectOfWindow['vcsUsername']) {
  const canSave = input.trim() !== '' && !saving
  function submit(event: FormEvent) {
    event.preventDefault()
    if (canSave) void save()
  }
  return (
    <form onSubmit={submit}>
      {resolving ? (
        <Center py="md">
          <Loader size="sm" aria-label="Looking for your username" />
        </Center>
      ) : (
        <TextInput
          label="Username"
          placeholder="e.g. octocat"
          value={input}
          autoFocus
          data-autofocus
          onChange={(event) => setInput(event.currentTarget.value)}
        />
      )}
      <Group justify="flex-end" mt="lg">
        <Button type="submit" disabled={!canSave} loading={saving}>
          Save
        </Button>
      </Group>
    </form>
  )
}

function LearnAbout({ children }: { children: ReactNode }) {
  return (
    <Text c="dimmed">
      Learn about {children}. <ExternalLink size={11} />
    </Text>
  )
}

function Link({ url, children }: { url: string; children: ReactNode }) {
  return (
    <Anchor component="button" onClick={() => openInBrowser(url)}>
      {children}
    </Anchor>
  )
}

function CredentialButtons({ onOpenSettings, children }: { onOpenSettings(): void; children?: ReactNode }) {
  return (
    <Group justify="flex-end" gap="sm" mt="xs">
      <Button variant="default" onClick={() => handleCredentialCancel()}>
        Cancel
      </Button>
      {children}
      <Button data-autofocus onClick={() => onOpenSettings()}>
        Open Settings
      </Button>
    </Group>
  )
}
