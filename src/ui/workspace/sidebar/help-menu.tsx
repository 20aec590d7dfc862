import { Menu } from '@mantine/core'
import type { MenuTemplateItem } from '@shared/application-menu'
import { IconButton } from '@ui/shell'
import { CircleQuestionMark } from 'lucide-react'
import { useMemo } from 'react'

/** The application menu's help, which stays within reach where the system draws the menu. */
export function HelpMenu({ template }: { template: MenuTemplateItem[] }) {
  const items = useMemo(() => template.find(({ label }) => label === 'Help')?.submenu, [template])
  if (!items) return null
  return (
    <Menu position="bottom-end" width={200}>
      <Menu.Target>
        <IconButton icon={CircleQuestionMark} label="Help" />
      </Menu.Target>
      <Menu.Dropdown>
        {items.map(({ type, label, enabled = true, actionId }, index) =>
          type === 'separator' ? (
            // biome-ignore lint/suspicious/noArrayIndexKey: separators have nothing else to tell them apart.
            <Menu.Divider key={index} />
          ) : (
            <Menu.Item key={label} disabled={!enabled} onClick={() => actionId && WindowBridge.menu.execute(actionId)}>
              {label}
            </Menu.Item>
          ),
        )}
      </Menu.Dropdown>
    </Menu>
  )
}
