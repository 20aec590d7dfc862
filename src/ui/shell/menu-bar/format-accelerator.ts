/** Writes an accelerator such as "CmdOrCtrl+Shift+N" in the form of the user's system. */
export function formatAccelerator(accelerator: string, isMac: boolean): string {
  const keys = accelerator.split('+').map((part) => {
    const key = part.trim()
    const [onMac = key, elsewhere = key] = KEYS[key] ?? []
    return isMac ? onMac : elsewhere
  })
  return keys.join(isMac ? '' : '+')
}

const PRIMARY = ['⌘', 'Ctrl']
const CONTROL = ['⌃', 'Ctrl']
const ALT = ['⌥', 'Alt']
const KEYS: Record<string, string[]> = {
  CmdOrCtrl: PRIMARY,
  CommandOrControl: PRIMARY,
  Cmd: PRIMARY,
  Command: PRIMARY,
  Ctrl: CONTROL,
  Control: CONTROL,
  Shift: ['⇧', 'Shift'],
  Alt: ALT,
  Option: ALT,
  Super: ['⌘', 'Super'],
}
