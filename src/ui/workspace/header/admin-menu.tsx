import { Menu } from '@mantine/core'
import { handleAdminCommandWrapped } from '@ui/session/dialogs'
import { IconButton } from '@ui/shell'
import { KeyRound, Settings, ShieldCheck, SlidersHorizontal } from 'lucide-react'

const ADMIN_MENU_ENTRIES = [
  { label: 'Project Settings', command: 'Project Settings', Icon: SlidersHorizontal },
  { label: 'Simplify Permissions', command: 'Permissions', Icon: KeyRound },
  { label: 'Change Guardrails', command: 'Guardrail', Icon: ShieldCheck },
]

export function AdminMenu({ isReadyToWork }: { isReadyToWork: boolean }) {
  return (
    <Menu position="bottom-start" width={210}>
      <Menu.Target>
        <IconButton icon={Settings} label="Settings" size="md" />
      </Menu.Target>
      <Menu.Dropdown>
        {ADMIN_MENU_ENTRIES.map(({ label, command, Icon }) => (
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
