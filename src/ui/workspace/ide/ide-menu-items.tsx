import { Menu } from '@mantine/core'
import type { IdeConfiguration } from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { IdeIcon, openInIde, useIdeConfigs, useIdeConfigsStore } from '@ui/settings'

export const IDE_MENU_MIN_WIDTH = 220

/** The editors that menus offer: the active ones, the default first. */
export function useOfferedIdes(): IdeConfiguration[] {
  return useIdeConfigs()
    .filter(({ isActive }) => isActive)
    .sort((a, b) => Number(b.isDefault) - Number(a.isDefault))
}

/** Choosing an editor makes it the default and opens `path` in it. */
export function IdeMenuItems({ ides, path }: { ides: IdeConfiguration[]; path: string }) {
  function choose({ id, isDefault }: IdeConfiguration) {
    if (!isDefault) void useIdeConfigsStore.getState().setDefault(id)
    void openInIde(path, id)
  }
  return ides.map((ide, index) => (
    <Menu.Item
      key={ide.id}
      data-autofocus={index === 0 || undefined}
      leftSection={<IdeIcon ide={ide} />}
      fw={ide.isDefault ? 600 : undefined}
      onClick={() => choose(ide)}
    >
      {ide.name}
    </Menu.Item>
  ))
}
