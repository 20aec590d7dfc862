/*
 * Chooses the models and providers that agents use, along with the Codex options and agent
 * attribution. One table drives the model rows: each entry names a settings field, which is read
 * for the current value and written when the user chooses another. The choices come from the
 * loaded providers, the user's model registry and the favorites. Sections that need the settings
 * wait for them, while the model rows are drawn at once and stay disabled during loading.
 */
import { Select } from '@mantine/core'
import { extractModelId, groupedModelOptions, type ModelSelectData, normalizeModelChoice } from '@shared/models'
import { featureFlags } from '@ui/shell'
import { SELECT_WIDTH, SwitchRow } from '../form/setting-rows'
import { SettingsCard, SettingsPane, SettingsRow, SettingsSection } from '../form/settings-layout'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'
import { useModelOptions } from '../use-model-options'
import { CodexSection } from './codex-section'
import { ProvidersCard } from './providers-card'

/**
 * `field` must be a key of the global settings, since it is used for both reading and saving. `as
 * const` keeps the names as literal types, which the lookup by `field` relies on.
 */
const MODEL_SELECTS = [
  { field: 'preferredModel', label: 'Default Model' },
  { field: 'buildModel', label: 'Plan & Delegate' },
  { field: 'pairModel', label: 'Pair' },
  { field: 'workerModel', label: 'AI Code Agents' },
  { field: 'reviewerModel', label: 'AI Reviewers' },
  { field: 'humanReviewModel', label: 'Ready for Review' },
] as const

export function AgentsSettingsPage() {
  const settings = useGlobalSettingsStore(({ global }) => global)
  const { providers, modelOptions, favoriteModels, loading } = useModelOptions(settings)

  function choicesFor(value: string, emptyLabel: string): ModelSelectData {
    // `providers` may still be undefined, and both lists are then passed on as undefined.
    const { all, connected } = providers ?? {}
    const choices = groupedModelOptions(all, connected, emptyLabel, settings?.modelRegistry, favoriteModels)
    // An empty value means that no model was chosen, so nothing has to be added for it.
    if (!value || modelOptions.some((option) => option.value === value)) return choices
    // Agents still start with this model, so its select must not look empty.
    return [...choices, { value, label: `${extractModelId(value) ?? value}${loading ? '' : ' (unavailable)'}` }]
  }
  return (
    <SettingsPane title="Agents">
      {featureFlags.codex && settings && <CodexSection options={settings.codex} />}
      <SettingsSection title="Providers and Models">
        <ProvidersCard
          providers={providers}
          loading={loading}
          showOpenCode={featureFlags.opencode}
          showEngineChoice={featureFlags.claudePty}
        />
        <SettingsCard>
          {MODEL_SELECTS.map(({ field, label }) => {
            // Settings that have not loaded and fields that are unset both give an empty string,
            // which keeps the select controlled from the first render.
            const value = settings?.[field] ?? ''
            // The default model has no clear button, and its empty choice is labelled "CLI
            // default". The other rows fall back to "Use default model" and can be cleared once
            // they hold a value.
            const isDefault = field === 'preferredModel'
            // Clearing delivers null, which becomes an empty string before it is normalized and
            // saved. The computed key limits the save to this row's field.
            return (
              <SettingsRow key={field} label={label}>
                {(id) => (
                  <Select
                    id={id}
                    w={SELECT_WIDTH}
                    data={choicesFor(value, isDefault ? 'CLI default' : 'Use default model')}
                    value={value}
                    disabled={loading}
                    allowDeselect={false}
                    clearable={!isDefault && value !== ''}
                    clearButtonProps={{ 'aria-label': `Clear ${label}` }}
                    onChange={(choice) => void saveSettings({ [field]: normalizeModelChoice(choice ?? '') })}
                  />
                )}
              </SettingsRow>
            )
          })}
        </SettingsCard>
      </SettingsSection>
      {settings && (
        <SettingsSection title="Privacy">
          <SettingsCard>
            <SwitchRow
              label="Agent attribution"
              description="Include agent identity in tracker content and commit messages"
              value={settings.agentAttribution}
              onSave={(agentAttribution) => saveSettings({ agentAttribution })}
            />
          </SettingsCard>
        </SettingsSection>
      )}
    </SettingsPane>
  )
}
