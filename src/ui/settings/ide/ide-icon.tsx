import type { IdeConfiguration } from '@shared/schema/havrindel/v1/ide_configuration_pb'

type Ide = Pick<IdeConfiguration, 'id' | 'command'>

/** In the order of the built-in entries, whose ids differ only in their last hexadecimal digit. */
const BUILT_IN_ICONS = [
  { icon: 'vscode', programs: ['code'] },
  { icon: 'cursor', programs: ['cursor'] },
  { icon: 'zed', programs: ['zed'] },
  { icon: 'windsurf', programs: ['surf', 'windsurf'] },
  { icon: 'sublime-text', programs: ['subl'] },
  { icon: 'intellij', programs: ['idea', 'intellij'] },
  { icon: 'webstorm', programs: ['webstorm'] },
  { icon: 'pycharm', programs: ['pycharm'] },
  { icon: 'goland', programs: ['goland'] },
  { icon: 'clion', programs: ['clion'] },
  { icon: 'rider', programs: ['rider'] },
  { icon: 'rubymine', programs: ['rubymine'] },
  { icon: 'phpstorm', programs: ['phpstorm'] },
  { icon: 'vscode-insiders', programs: ['code-insiders'] },
]
const IDE_ICON_BY_ID = new Map(
  BUILT_IN_ICONS.map(({ icon }, index) => [`01000000-0000-7000-8000-00000000000${index.toString(16)}`, icon]),
)
const IDE_ICON_BY_PROGRAM = new Map(
  BUILT_IN_ICONS.flatMap(({ icon, programs }) => programs.map((program) => [program, icon])),
)

export function IdeIcon({ ide }: { ide: Ide }) {
  return <img src={`/${ideIconPath(ide)}`} width={16} height={16} alt="" draggable={false} />
}

/** A built-in entry keeps its icon; any other gets that of the program which its command starts. */
export function ideIconPath({ id, command }: Ide): string {
  const program = command.split(/\s/, 1)[0]?.split('/').at(-1) ?? ''
  return `icons/ide/${IDE_ICON_BY_ID.get(id) ?? IDE_ICON_BY_PROGRAM.get(program) ?? 'generic-editor'}.svg`
}
