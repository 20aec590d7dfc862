/** The text colours that the settings offer for terminals. The first of each scheme is its default. */
export const TERMINAL_SWATCHES = {
  light: ['#1a1b1e', '#333333', '#555555', '#0451a5', '#c91b00', '#00a600', '#c49000', '#bc05bc'],
  dark: ['#C1C2C5', '#e1e3e5', '#ffffff', '#51cf66', '#fcc419', '#388bfd', '#ff6b6b', '#cc5de8'],
} as const
