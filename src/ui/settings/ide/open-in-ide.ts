import { notifications } from '@mantine/notifications'

const JETBRAINS_CLIS = ['idea', 'webstorm', 'pycharm', 'goland', 'rider', 'clion', 'phpstorm', 'rubymine']
const VS_CODE_FAMILY = new Map([
  ['code', 'VS Code'],
  ['code-insiders', 'VS Code Insiders'],
  ['cursor', 'Cursor'],
  ['surf', 'Windsurf'],
])

/** Opens a path in an editor, by default the user's default one, and explains how to install a missing command. */
export async function openInIde(path: string, configurationId?: string): Promise<void> {
  const result = await WindowBridge.openInIde(path, configurationId)
  if (!result.ok && result.error === 'cli_not_found') showCliNotFoundNotice(result.cliName || 'IDE')
}

function showCliNotFoundNotice(cli: string) {
  const title = `${cli} CLI not found`
  notifications.show({
    // A further click adds no second notice.
    id: title,
    color: 'yellow',
    title,
    message: cliInstallHint(cli),
    position: 'bottom-right',
    autoClose: false,
  })
}

function cliInstallHint(cli: string): string {
  const editor = VS_CODE_FAMILY.get(cli)
  if (editor) {
    const keys = WindowBridge.platform === 'darwin' ? 'Cmd+Shift+P' : 'Ctrl+Shift+P'
    return `Install it: open ${editor}, then ${keys} → "Shell Command: Install '${cli}' command in PATH"`
  }
  if (JETBRAINS_CLIS.includes(cli)) {
    return 'Install it via JetBrains Toolbox (auto-creates CLIs) or from the IDE: Tools → "Create Command-line Launcher"'
  }
  if (cli === 'subl') return 'Install it: see https://www.sublimetext.com/docs/command_line.html'
  if (cli === 'zed') return 'Install it: open Zed, then run "zed: install cli" from the command palette'
  return `Make sure "${cli}" is installed and available in your PATH.`
}
