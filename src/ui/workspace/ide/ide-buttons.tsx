import { Menu, Tooltip } from '@mantine/core'
import { findDefaultIdeConfig, IdeIcon, openInIde } from '@ui/settings'
import { IconButton } from '@ui/shell'
import { ChevronDown, Settings2 } from 'lucide-react'
import styles from './ide.module.css'
import { IDE_MENU_MIN_WIDTH, IdeMenuItems, useOfferedIdes } from './ide-menu-items'

/** Opens a tab's worktree in the default editor, or in one chosen from a menu. */
export function IdeButtons({ worktreePath, disabled }: { worktreePath: string; disabled: boolean }) {
  const ides = useOfferedIdes()
  const defaultIde = findDefaultIdeConfig(ides)
  if (!defaultIde) return null

  const isDisabled = disabled || !worktreePath
  const label = `Open in ${defaultIde.name}`
  return (
    <div className={styles.buttons}>
      <Tooltip label={label}>
        <button
          type="button"
          className={`quiet-button ${styles.open}`}
          aria-label={label}
          disabled={isDisabled}
          onClick={() => void openInIde(worktreePath, defaultIde.id)}
        >
          <IdeIcon ide={defaultIde} />
        </button>
      </Tooltip>
      <Menu position="bottom-end" withInitialFocusPlaceholder={false}>
        <Menu.Target>
          <IconButton icon={ChevronDown} label="Choose IDE" size="xs" className={styles.choose} disabled={isDisabled} />
        </Menu.Target>
        <Menu.Dropdown miw={IDE_MENU_MIN_WIDTH}>
          <IdeMenuItems ides={ides} path={worktreePath} />
          <Menu.Divider />
          <Menu.Item leftSection={<Settings2 size={16} />} onClick={() => void WindowBridge.openSettings('ides')}>
            Configure IDEs...
          </Menu.Item>
        </Menu.Dropdown>
      </Menu>
    </div>
  )
}
