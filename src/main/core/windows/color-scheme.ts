import type { Theme } from '@main/desktop/shell'

export function resolveBackgroundColor(scheme: string, systemDark: boolean): string {
  const dark = scheme === 'auto' ? systemDark : scheme !== 'light'
  return dark ? '#191a1c' : '#f7f8fa'
}

/** The colour scheme in force, and the background that new windows get from it. */
export class ColorSchemeState {
  readonly #theme: Theme
  #scheme = 'auto'

  constructor(theme: Theme) {
    this.#theme = theme
  }

  get currentColorScheme(): string {
    return this.#scheme
  }

  get windowBgColor(): string {
    return resolveBackgroundColor(this.#scheme, this.#theme.dark)
  }

  /** Native dialogs and the pages' own media queries follow the scheme too. An empty scheme changes nothing. */
  apply(scheme: string | null): boolean {
    if (!scheme) return false
    this.#scheme = scheme
    this.#theme.setSource(scheme === 'auto' ? 'system' : scheme === 'light' ? 'light' : 'dark')
    return true
  }
}
