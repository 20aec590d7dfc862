/** A key event, whichever program reports it. */
interface KeyInput {
  type: 'keyDown' | 'keyUp'
  key: string
  alt: boolean
  control: boolean
  meta: boolean
  shift: boolean
}

type ParsedAccelerator = Omit<KeyInput, 'type'>

/** Accelerators such as "Ctrl+Tab" or "CmdOrCtrl+Shift+]". */
export interface ShortcutBindings {
  nextTab: string[]
  prevTab: string[]
  closeTab: string[]
}

/** The rules by which pages handle a key press. They are sent again whenever they change. */
export interface ShortcutRules {
  /** Before that, the keys of tabs are keys like any other. */
  initialized: boolean
  bindings: ShortcutBindings
  /** The accelerators to which the application menu answers. */
  menu: string[]
}

export type ShortcutAction =
  | { kind: 'focusTab'; index: number }
  | { kind: 'newAgent' | 'nextTab' | 'prevTab' | 'closeTab' }
  | { kind: 'menu'; accelerator: string }

/** Gives the function that tells what a key press does, or nothing when it is the page's. */
export function createShortcutMatcher(
  { initialized, bindings, menu }: ShortcutRules,
  platform: string,
): (input: KeyInput) => ShortcutAction | undefined {
  const configured = (['nextTab', 'prevTab', 'closeTab'] as const).map((kind) => ({
    kind,
    accelerators: parseAccelerators(bindings[kind], platform),
  }))
  const inMenu = menu.map((accelerator) => ({ accelerator, parsed: parseAccelerator(accelerator, platform) }))

  function tabAction(input: KeyInput): ShortcutAction | undefined {
    if (hasPrimaryModifier(input, platform) && !input.alt && !input.shift && !(input.control && input.meta)) {
      // The browser resets its zoom with zero.
      if (/^[1-9]$/.test(input.key)) return { kind: 'focusTab', index: Number(input.key) }
      if (input.key === 'n') return { kind: 'newAgent' }
    }
    const match = configured.find(({ accelerators }) => matchesAnyAccelerator(input, accelerators))
    return match && { kind: match.kind }
  }

  return (input) => {
    if (input.type !== 'keyDown') return undefined
    const action = initialized ? tabAction(input) : undefined
    if (action) return action
    const item = inMenu.find(({ parsed }) => matchesAccelerator(input, parsed))
    return item && { kind: 'menu', accelerator: item.accelerator }
  }
}

/** Whether a browser reloads the page for this key. */
export function isReloadKey(input: KeyInput, platform: string): boolean {
  return input.key === 'F5' || (hasPrimaryModifier(input, platform) && !input.alt && input.key.toLowerCase() === 'r')
}

/** Whether a terminal's shell uses the key itself, such as Ctrl+W. On macOS the application's shortcuts use Command. */
export function isShellKey({ key, control, alt, meta, shift }: KeyInput, platform: string): boolean {
  return platform !== 'darwin' && control && !alt && !meta && !shift && /^[a-z]$/i.test(key)
}

function parseAccelerators(accelerators: string[], platform: string): ParsedAccelerator[] {
  return accelerators.map((accelerator) => parseAccelerator(accelerator, platform))
}

/** Words that name no modifier are ignored. */
export function parseAccelerator(accelerator: string, platform: string): ParsedAccelerator {
  const words = accelerator.toLowerCase().split('+')
  const key = words.pop() ?? ''
  const primary = platform === 'darwin' ? 'meta' : 'control'
  const modifiers = new Set(words.map((word) => (MODIFIERS[word] === 'primary' ? primary : MODIFIERS[word])))
  return {
    key,
    alt: modifiers.has('alt'),
    control: modifiers.has('control'),
    meta: modifiers.has('meta'),
    shift: modifiers.has('shift'),
  }
}

const MODIFIERS: Record<string, 'primary' | 'alt' | 'control' | 'meta' | 'shift'> = {
  cmdorctrl: 'primary',
  commandorcontrol: 'primary',
  ctrl: 'control',
  control: 'control',
  cmd: 'meta',
  meta: 'meta',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
}

function matchesAnyAccelerator(input: KeyInput, accelerators: ParsedAccelerator[]): boolean {
  return accelerators.some((accelerator) => matchesAccelerator(input, accelerator))
}

function matchesAccelerator(input: KeyInput, accelerator: ParsedAccelerator): boolean {
  return (
    input.type === 'keyDown' &&
    input.alt === accelerator.alt &&
    input.control === accelerator.control &&
    input.meta === accelerator.meta &&
    input.shift === accelerator.shift &&
    input.key.toLowerCase() === accelerator.key
  )
}

interface KeyboardEventLike {
  type: string
  key: string
  code?: string
  altKey: boolean
  ctrlKey: boolean
  metaKey: boolean
  shiftKey: boolean
}

export function toKeyInput({ type, key, code, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEventLike): KeyInput {
  return {
    type: type === 'keydown' ? 'keyDown' : 'keyUp',
    // Accelerators name the key, but with Shift the event names the brace that is printed above the bracket.
    key: (shiftKey ? UNSHIFTED[key] : digitKey(code)) ?? latinKey(key, code),
    alt: altKey,
    control: ctrlKey,
    meta: metaKey,
    shift: shiftKey,
  }
}

/** Under a layout with other letters, such as the Russian one, a shortcut means the key at the same place. */
function latinKey(key: string, code = ''): string {
  const letter = /^Key([A-Z])$/.exec(code)?.[1]
  return letter && /^\P{ASCII}$/u.test(key) ? letter.toLowerCase() : key
}

/** Under some layouts, such as the French one, these keys type digits only with Shift. */
const digitKey = (code = '') => /^Digit(\d)$/.exec(code)?.[1]

const UNSHIFTED: Record<string, string> = { '{': '[', '}': ']' }

function hasPrimaryModifier({ control, meta }: KeyInput, platform: string): boolean {
  return platform === 'darwin' ? meta : control
}
