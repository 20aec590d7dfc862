/*
 * Shows which model providers can be used, in an Anthropic card and an optional OpenCode card. The
 * caller supplies the OpenCode providers and decides which parts appear, whereas the state of
 * Claude is asked for here through a hook. Both cards use the same row, which turns an install
 * state and a model count into badges. The engine choice reads and writes the global settings
 * directly, without passing through the caller.
 */
import { Anchor, Badge, Loader, Radio, Stack } from '@mantine/core'
import type { OpenCodeProviders } from '@shared/agent-sessions'
import { DEFAULT_MODEL_REGISTRY } from '@shared/models'
import { openInBrowser } from '@ui/shell'
import { SettingsCard, SettingsRow } from '../form/settings-layout'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'
import styles from './agents.module.css'
import { useClaudeInstalled } from './use-claude-installed'

const OPENCODE_PROVIDERS_URL = 'https://opencode.ai/docs/providers/'

/**
 * `providers` is undefined while there is no answer. `loading` matters only as long as no
 * connected provider can be listed, so rows already shown stay in place during a reload.
 */
interface ProvidersCardProps {
  providers: OpenCodeProviders | undefined
  loading: boolean
  showOpenCode: boolean
  showEngineChoice: boolean
}

/**
 * Filtered once when the module loads, since the default registry is a constant. Only the number
 * of entries is used, shown with a plus sign as a lower bound.
 */
const CLAUDE_MODELS = DEFAULT_MODEL_REGISTRY.filter(({ provider }) => provider === 'anthropic')

/** The providers of models: Anthropic, and those that the user has connected in OpenCode. */
export function ProvidersCard({ providers, loading, showOpenCode, showEngineChoice }: ProvidersCardProps) {
  // `all` holds the details and `connected` only ids, so the details are narrowed by id. Ids
  // without an entry in `all` are dropped, and the order is that of `all`.
  const connected = providers?.all.filter(({ id }) => providers.connected.includes(id)) ?? []
  return (
    <div className={styles.providers}>
      <h3>Anthropic</h3>
      <SettingsCard>
        <ProviderRow name="Claude" installed={useClaudeInstalled()} models={`${CLAUDE_MODELS.length}+ models`} />
        {showEngineChoice && <EngineChoice />}
      </SettingsCard>
      {showOpenCode && (
        <>
          <h3>OpenCode</h3>
          <SettingsCard>
            {loading && connected.length === 0 && (
              <div className={styles.note} role="status">
                <Loader size={12} color="gray" /> Loading providers…
              </div>
            )}
            {connected.map(({ id, name, models }) => (
              <ProviderRow key={id} name={name} installed models={countModels(Object.keys(models).length)} />
            ))}
            <div className={styles.note}>
              OpenCode supports 75+ providers.{' '}
              <Anchor component="button" onClick={() => openInBrowser(OPENCODE_PROVIDERS_URL)}>
                Configure more with the OpenCode CLI.
              </Anchor>
            </div>
          </SettingsCard>
        </>
      )}
    </div>
  )
}

/**
 * Zero gives undefined so that the row leaves the badge out: 0 shows nothing, 1 gives "1 model"
 * and 3 gives "3 models".
 */
const countModels = (count: number) => (count === 0 ? undefined : `${count} ${count === 1 ? 'model' : 'models'}`)

interface ProviderRowProps {
  name: string
  /** Undefined for unknown. */
  installed?: boolean
  models?: string
}

/**
 * `installed` has three states: true gives the green badge, false the yellow one, and undefined
 * none. The comparison with `false` keeps "Not installed" from appearing while the answer is still
 * awaited.
 */
function ProviderRow({ name, installed, models }: ProviderRowProps) {
  return (
    <div className={styles.provider}>
      <span>{name}</span>
      {installed && <Badge color="green">Connected</Badge>}
      {installed === false && <Badge color="yellow">Not installed</Badge>}
      {models && <Badge color="gray">{models}</Badge>}
    </div>
  )
}

function EngineChoice() {
  // Falls back to "sdk" both before the settings have loaded and when no engine has been stored,
  // so that one radio is selected in either case.
  const engine = useGlobalSettingsStore(({ global }) => global?.anthropicEngine ?? 'sdk')
  return (
    <SettingsRow label="Session engine" stacked>
      <Radio.Group
        aria-label="Session engine"
        value={engine}
        onChange={(anthropicEngine) => void saveSettings({ anthropicEngine })}
      >
        <Stack gap="sm">
          <Radio value="sdk" label="SDK (recommended)" description="Run sessions in-process via the Agent SDK" />
          <Radio value="cli_terminal" label="CLI (terminal)" description="Spawn the claude binary in a terminal" />
        </Stack>
      </Radio.Group>
    </SettingsRow>
  )
}
