import { readColorToken } from '@ui/shell'
import type { ITheme } from '@xterm/xterm'

export interface TerminalSettings {
  terminalFontFamily?: string
  terminalFontSize?: number
  terminalForegroundColor?: string
  terminalForegroundColorLight?: string
}

export const SCHEME_ATTRIBUTE = 'data-mantine-color-scheme'

const ANSI_COLORS = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const

/** The theme's terminal colours in the window's current scheme. A foreground from the settings also colours the cursor. */
export function terminalThemeFor(settings: TerminalSettings): ITheme {
  const isLight = document.documentElement.getAttribute(SCHEME_ATTRIBUTE) === 'light'
  const chosen = isLight ? settings.terminalForegroundColorLight : settings.terminalForegroundColor
  const background = readColorToken('--ivra-terminal-background')
  const ansi = ANSI_COLORS.flatMap((name) => [
    [name, readColorToken(`--ivra-terminal-${name}`)],
    [`bright${name.charAt(0).toUpperCase()}${name.slice(1)}`, readColorToken(`--ivra-terminal-bright-${name}`)],
  ])
  return {
    ...Object.fromEntries(ansi),
    background,
    foreground: chosen || readColorToken('--ivra-terminal-foreground'),
    cursor: chosen || readColorToken('--ivra-terminal-cursor'),
    cursorAccent: background,
    selectionBackground: readColorToken('--ivra-text-selection'),
    scrollbarSliderBackground: readColorToken('--ivra-scrollbar'),
    scrollbarSliderHoverBackground: readColorToken('--ivra-scrollbar-hover'),
    scrollbarSliderActiveBackground: readColorToken('--ivra-scrollbar-hover'),
  }
}

/** Waits until the font is loaded: the widget measures its cells only when the font option changes. */
export async function loadTerminalFont({ terminalFontFamily: name, terminalFontSize }: TerminalSettings) {
  // The widget measures on a canvas, which knows no CSS variables.
  const stack = getComputedStyle(document.documentElement).getPropertyValue('--ivra-font-mono')
  const fontFamily = !name || name === 'System Default' ? stack : `${JSON.stringify(name)}, ${stack}`
  const fontSize = terminalFontSize || 13
  await document.fonts.load(`${fontSize}px ${fontFamily}`).catch(() => {})
  return { fontFamily, fontSize }
}
