import { Menu, Tooltip } from '@mantine/core'
import { extractModelId, friendlyModelName, type ModelOption, modelProviderLabel, sortModels } from '@shared/models'
import { useClaudeInstalled } from '@ui/settings'
import { Check, ChevronDown } from 'lucide-react'
import styles from './new-task-launcher.module.css'

interface Props {
  options: ModelOption[]
  favorites: string[]
  /** The model of the settings, which is used unless one is picked. */
  defaultChoice: string | undefined
  picked: ModelOption | undefined
  onPick(option: ModelOption | undefined): void
  isOpen: boolean
  onOpenChange(isOpen: boolean): void
}

export function ModelMenu({ options, favorites, defaultChoice, picked, onPick, isOpen, onOpenChange }: Props) {
  const label = picked?.label ?? labelOfChoice(defaultChoice)
  if (options.length === 0) return <span>{label}</span>

  const entry = (option: ModelOption | undefined, description?: string) => (
    <Menu.Item
      key={option?.value}
      rightSection={option?.value === picked?.value && <Check size={14} role="img" aria-label="Selected" />}
      onClick={() => onPick(option)}
    >
      {option?.label ?? 'Default'}
      {description && <small className={styles.menuDescription}>{description}</small>}
    </Menu.Item>
  )
  const favoriteOptions = options.filter(({ value }) => favorites.includes(value))
  const keys = WindowBridge.platform === 'darwin' ? '⌘/' : 'Ctrl+/'
  return (
    <Menu opened={isOpen} onChange={onOpenChange} position="bottom-start" returnFocus={false}>
      <Menu.Target>
        <Tooltip label={`Select model (${keys})`} disabled={isOpen}>
          <button type="button" aria-haspopup="menu" className={`quiet-button ${styles.setting}`}>
            <span>{label}</span>
            <ChevronDown size={12} aria-hidden />
          </button>
        </Tooltip>
      </Menu.Target>
      <Menu.Dropdown miw={240}>
        {entry(undefined, 'Use the model from your settings')}
        <Menu.Divider />
        {favoriteOptions.map((option) => entry(option, option.description))}
        {favoriteOptions.length > 0 && <Menu.Divider />}
        {[...new Set(options.map(({ group }) => group))].map((group) => (
          <Menu.Sub key={group}>
            <Menu.Sub.Target>
              <Menu.Sub.Item>
                {group}
                {group === 'Anthropic' && <MissingClaudeNote />}
              </Menu.Sub.Item>
            </Menu.Sub.Target>
            <Menu.Sub.Dropdown className={styles.subMenu}>
              {sortModels(options.filter((option) => option.group === group)).map((option) => entry(option))}
            </Menu.Sub.Dropdown>
          </Menu.Sub>
        ))}
      </Menu.Dropdown>
    </Menu>
  )
}

/** A sandbox may have a Claude Code of its own, so the models can be chosen all the same. */
function MissingClaudeNote() {
  if (useClaudeInstalled() !== false) return null
  return <small className={styles.menuDescription}>Claude Code was not found on this computer</small>
}

function labelOfChoice(choice: string | undefined): string {
  const model = friendlyModelName(extractModelId(choice))
  if (!model) return 'Default Model'
  const provider = modelProviderLabel(choice)
  return provider === model ? model : `${provider} (${model})`
}
