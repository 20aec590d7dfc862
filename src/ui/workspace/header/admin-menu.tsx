import { Menu } from '@mantine/core'
import { handleAdminCommandWrapped } from '@ui/session/dialogs'
import { IconButton } from '@ui/shell'
import { KeyRound, Settings, ShieldCheck, SlidersHorizontal } from 'lucide-react'
import { slots } from '../slots'

const ADMIN_MENU_ENTRIES = [
  { label: 'Project Settings', command: 'Project Settings', Icon: SlidersHorizontal },
  { label: 'Simplify Permissions', command: 'Permissions', Icon: KeyRound },
  { label: 'Change Guardrails', command: 'Guardrail', Icon: ShieldCheck },
]

export function AdminMenu({ isReadyToWork }: { isReadyToWork: boolean }) {
  const entries = ADMIN_MENU_ENTRIES.filter(
    ({ command }) => command !== 'Project Settings' || slots.ProjectSettingsModal,
  )
  return (
    <Menu position="bottom-start" width={210}>
      <Menu.Target>
        <IconButton icon={Settings} label="Settings" size="md" />
      </Menu.Target>
      <Menu.Dropdown>
        {entries.map(({ label, command, Icon }) => (
          <Menu.Item
            key={command}
            leftSection={<Icon size={14} />}
            disabled={!isReadyToWork}
            onClick={() => void handleAdminCommandWrapped(command)}
          >
            {label}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  )
}
