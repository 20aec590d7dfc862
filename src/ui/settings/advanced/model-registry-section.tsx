/*
 * Lets the user override the built-in model definitions by editing JSON text. The text is a draft
 * over the stored string: it is validated before it is saved, and a refused draft is held outside
 * the component. An empty text and an empty list are treated alike, as no overrides. A template
 * built from one example entry serves as placeholder and as the text to copy.
 */
import { Button, Group, Textarea } from '@mantine/core'
import { useClipboard } from '@mantine/hooks'
import { type ModelRegistryEntry, validateModelRegistryJson } from '@shared/models'
import { Check, Copy } from 'lucide-react'
import { COPIED_FOR_MS } from '../form/copy-button'
import { useTextDraft } from '../form/drafts'
import styles from '../form/form.module.css'
import { SettingsCard, SettingsRow, SettingsSection } from '../form/settings-layout'
import { saveSettings } from '../global-settings-store'

/**
 * The type annotation makes the compiler report an example that no longer fits the shape of a
 * registry entry.
 */
const EXAMPLE_MODEL: ModelRegistryEntry = {
  id: 'claude-opus-4-5',
  label: 'Claude Opus 4.5',
  friendlyName: 'Opus 4.5',
  description: 'Previous-generation reasoning model',
  provider: 'anthropic',
  supportsAdaptiveThinking: true,
  supportsEffort: true,
  pricing: {
    inputPerMillion: 5,
    outputPerMillion: 25,
    cacheWrite5mPerMillion: 6.25,
    cacheWrite1hPerMillion: 10,
    cacheReadPerMillion: 0.5,
  },
}
/**
 * Wrapped in an array because the overrides are a list, and indented by two spaces to be readable
 * in the field.
 */
const MODEL_REGISTRY_TEMPLATE = JSON.stringify([EXAMPLE_MODEL], null, 2)

/** A long list with one mistake in it must not be lost by a look at another page. */
const unsavedOverrides = {}

/** The user's overrides of the model catalogue, edited as JSON. */
export function ModelRegistrySection({ stored }: { stored: string }) {
  const { copied, copy } = useClipboard({ timeout: COPIED_FOR_MS })
  // Text without overrides skips the validator, so clearing the field is never refused, and it is
  // saved as an empty string. Other text is trimmed and saved as the user wrote it, without
  // reformatting.
  const { inputProps, discard } = useTextDraft(
    stored,
    (text) => saveSettings({ modelRegistry: hasNoOverrides(text) ? '' : text.trim() }),
    (text) => (hasNoOverrides(text) ? undefined : validateModelRegistryJson(text)),
    unsavedOverrides,
  )

  // Discarding comes first because a refused draft was never saved: emptying the stored value
  // alone would not deal with that text.
  function restoreDefaults() {
    discard()
    void saveSettings({ modelRegistry: '' })
  }
  return (
    <SettingsSection
      title="Model Registry"
      description="Override or extend the built-in model definitions. Entries with a matching ID replace the default; new IDs are appended. Clear overrides to use built-in defaults only."
    >
      <SettingsCard>
        <SettingsRow label="User Overrides" stacked>
          {(id) => (
            <Textarea
              id={id}
              className={styles.mono}
              autosize
              minRows={4}
              maxRows={12}
              spellCheck={false}
              placeholder={MODEL_REGISTRY_TEMPLATE}
              {...inputProps}
            />
          )}
        </SettingsRow>
      </SettingsCard>
      <Group gap="sm">
        <Button
          variant="default"
          leftSection={copied ? <Check size={13} /> : <Copy size={13} />}
          onClick={() => copy(MODEL_REGISTRY_TEMPLATE)}
        >
          Copy Template
        </Button>
        <Button variant="default" onClick={restoreDefaults}>
          Restore Defaults
        </Button>
      </Group>
    </SettingsSection>
  )
}

/**
 * Surrounding blanks are ignored, so " [] " counts as empty. "[ ]" does not match and goes through
 * the validator like any other text.
 */
const hasNoOverrides = (text: string) => ['', '[]'].includes(text.trim())
