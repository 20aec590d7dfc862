import { TextInput } from '@mantine/core'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useSettingsStore } from '@ui/project'
import { SelectRow, SettingsCard, SettingsRow, SwitchRow } from '@ui/settings'
import { featureFlags } from '@ui/shell'
import { useState } from 'react'
import { runtimeTargetOptions } from './runtime-options'
import { SandboxSettings } from './sandbox-settings'
import { saveRuntimeSettings } from './save-runtime-settings'

/** Chooses where the project's agents run. The Docker sandbox is stored only once it has passed its checks. */
export function RuntimeSettingsSection() {
  const repo = useSettingsStore((settings) => settings.repo)
  const [hasChosenSandbox, setChosenSandbox] = useState(false)
  if (!repo) return null

  const options = runtimeTargetOptions(featureFlags.devcontainers)
  const isOffered = options.some(({ value }) => value === `${repo.runtimeTarget}`)
  const stored = isOffered ? repo.runtimeTarget : RuntimeTarget.LOCAL
  const shown = hasChosenSandbox ? RuntimeTarget.DOCKER_SANDBOX : stored

  async function choose(choice: string) {
    const runtimeTarget = Number(choice)
    setChosenSandbox(runtimeTarget === RuntimeTarget.DOCKER_SANDBOX)
    if (runtimeTarget !== RuntimeTarget.DOCKER_SANDBOX) await saveRuntimeSettings({ runtimeTarget })
  }

  return (
    <section>
      <h3>Agents</h3>
      <SettingsCard>
        <SelectRow
          label="Runtime"
          description="Where this project's agents run"
          options={options}
          value={`${shown}`}
          onSave={choose}
        />
        {shown === RuntimeTarget.DEVCONTAINER_REMOTE && (
          <SettingsRow label="Docker Context" description="Docker context name for remote Docker host" stacked>
            {(id) => (
              <TextInput
                id={id}
                spellCheck={false}
                defaultValue={repo.dockerContext}
                onChange={(event) => void saveRuntimeSettings({ dockerContext: event.currentTarget.value.trim() })}
              />
            )}
          </SettingsRow>
        )}
        <SwitchRow
          label="Merge without asking"
          description="When off, agents ask before they merge or push into the default branch"
          value={repo.agentsMayMerge}
          onSave={(agentsMayMerge) => saveRuntimeSettings({ agentsMayMerge })}
        />
      </SettingsCard>
      {shown === RuntimeTarget.DOCKER_SANDBOX && <SandboxSettings repo={repo} />}
    </section>
  )
}
