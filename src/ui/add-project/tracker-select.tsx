import { Anchor, Select, Text } from '@mantine/core'
import type { Accounts } from './accounts'
import styles from './add-project.module.css'
import { type TrackerPreference, trackerChoices } from './trackers'

interface Props {
  accounts: Accounts
  value: TrackerPreference
  onChange: (tracker: TrackerPreference) => void
  label?: string
}

export function TrackerSelect({ accounts, value, onChange, label }: Props) {
  const choices = trackerChoices(accounts)
  return (
    <Select
      label={label}
      aria-label="Tracker"
      size="md"
      data={choices.map((choice) => ({ ...choice, disabled: Boolean(choice.missing) }))}
      value={value}
      onChange={(chosen) => chosen && onChange(chosen as TrackerPreference)}
      allowDeselect={false}
      classNames={{ option: styles.tracker }}
      renderOption={({ option }) => {
        const missing = choices.find((choice) => choice.value === option.value)?.missing
        if (!missing) return option.label
        return (
          <div>
            {option.label}
            <Text size="xs">{missing.hint}</Text>
            <Anchor
              component="button"
              type="button"
              size="xs"
              onClick={() => void WindowBridge.openSettings('integrations', undefined, missing.account)}
            >
              Open Accounts →
            </Anchor>
          </div>
        )
      }}
    />
  )
}
