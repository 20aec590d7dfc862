/*
 * Fits Mantine to the app's design tokens in two parts, which both have to be given to Mantine's
 * provider. `theme` sets sizes, fonts, radii, shadows and component defaults, largely as
 * references to `--ivra-` variables. `cssVariables` overrides the colour variables that Mantine
 * would otherwise derive from its palettes: `TONES` assigns a token tone to each colour name,
 * `toneVariables` turns each pair into nine variables, and `colorVariables` collects them with the
 * general ones.
 */
import { type CSSVariablesResolver, createTheme, type MantineColorsTuple } from '@mantine/core'

// Mantine's components read single shades of these three palettes directly. Our own code uses `tokens.css`.

const accent: MantineColorsTuple = [
  '#e8f6f8',
  '#d0ecef',
  '#a1dae0',
  '#6cc5ce',
  '#41b3bf',
  '#1f9dab',
  '#0f8593',
  '#0b7280',
  '#095f6b',
  '#074b55',
]

/**
 * Mantine reads shades by index, so the order counts: 0 is the lightest, `#f7f8fa`, and 9 the
 * darkest, `#1c2025`. Gray has no entry in `TONES`, so its text and light variants are written out
 * in `colorVariables`.
 */
const gray: MantineColorsTuple = [
  '#f7f8fa',
  '#eff1f4',
  '#e5e8ec',
  '#d9dde3',
  '#c6ccd4',
  '#8a929d',
  '#5f6771',
  '#454c55',
  '#2e343b',
  '#1c2025',
]

/**
 * Runs from light to dark like the others, but serves Mantine's dark scheme, where low indexes are
 * text and high ones are surfaces. The jump from shade 3, `#8f949e`, to shade 4, `#3a3d44`, parts
 * the two groups, so a shade moved across it would turn text into background.
 */
const dark: MantineColorsTuple = [
  '#e1e3e7',
  '#c5c8cf',
  '#a9adb6',
  '#8f949e',
  '#3a3d44',
  '#2f3137',
  '#25272c',
  '#191a1c',
  '#131416',
  '#0e0f11',
]

/**
 * Mantine's theme, mapped to the tokens. It is dense: size `sm` (13px text, 28px controls) is the normal one, `md` is
 * for text that is read at length and `xs` for remarks.
 */
export const theme = createTheme({
  primaryColor: 'accent',
  primaryShade: 7,
  colors: { accent, gray, dark },
  respectReducedMotion: true,
  fontFamily: 'var(--ivra-font)',
  fontFamilyMonospace: 'var(--ivra-font-mono)',
  fontSizes: Object.fromEntries(['xs', 'sm', 'md', 'lg', 'xl'].map((size) => [size, `var(--ivra-size-${size})`])),
  fontWeights: { regular: '400', medium: '500', bold: '600' },
  lineHeights: { xs: '1.35', sm: '1.4', md: '1.55', lg: '1.4', xl: '1.3' },
  spacing: { xs: '6px', sm: '8px', md: '12px', lg: '16px', xl: '24px' },
  defaultRadius: 'md',
  radius: {
    xs: '3px',
    sm: 'var(--ivra-radius-sm)',
    md: 'var(--ivra-radius-md)',
    lg: 'var(--ivra-radius-lg)',
    xl: 'var(--ivra-radius-xl)',
  },
  shadows: {
    xs: 'var(--ivra-shadow-card)',
    sm: 'var(--ivra-shadow-card)',
    md: 'var(--ivra-shadow-popover)',
    lg: 'var(--ivra-shadow-popover)',
    xl: 'var(--ivra-shadow-dialog)',
  },
  headings: {
    fontFamily: 'var(--ivra-font)',
    fontWeight: '600',
    sizes: {
      h1: { fontSize: 'var(--ivra-size-xl)', lineHeight: '1.3' },
      h2: { fontSize: 'var(--ivra-size-lg)', lineHeight: '1.4' },
      h3: { fontSize: 'var(--ivra-size-md)', lineHeight: '1.4' },
      h4: { fontSize: 'var(--ivra-size-sm)', lineHeight: '1.4' },
      h5: { fontSize: 'var(--ivra-size-sm)', lineHeight: '1.4' },
      h6: { fontSize: 'var(--ivra-size-xs)', lineHeight: '1.4' },
    },
  },
  components: {
    Text: { defaultProps: { size: 'sm' } },
    Anchor: { defaultProps: { inherit: true } },
    Badge: { defaultProps: { variant: 'light', radius: 'sm' } },
    Modal: {
      defaultProps: { centered: true, padding: 'lg', radius: 'xl', closeButtonProps: { 'aria-label': 'Close' } },
    },
    Notification: { defaultProps: { closeButtonProps: { 'aria-label': 'Close' } } },
    Tooltip: { defaultProps: { openDelay: 400 } },
    Popover: { defaultProps: { radius: 'lg' } },
    Select: {
      // Fits above or below any field. A longer list would make the whole window scroll.
      defaultProps: { checkIconPosition: 'right', maxDropdownHeight: 'clamp(96px, calc(50vh - 34px), 260px)' },
    },
    Switch: { defaultProps: { withThumbIndicator: false } },
    Table: { defaultProps: { verticalSpacing: 5 } },
  },
})

/** The tone behind each value of Mantine's `color` prop. */
const TONES = {
  accent: 'accent',
  teal: 'accent',
  blue: 'info',
  green: 'success',
  yellow: 'warning',
  orange: 'warning',
  red: 'danger',
  violet: 'violet',
  grape: 'violet',
}

/**
 * One object serves both schemes, so a value that differs between them must settle that itself,
 * either inside its token or with `light-dark()` as in the default button colours, which use
 * different tokens per scheme. The spread at the end adds nine variables for each of the nine
 * colours in `TONES`, 81 in all.
 */
const colorVariables = {
  '--mantine-color-body': 'var(--ivra-pane)',
  '--mantine-color-text': 'var(--ivra-text)',
  '--mantine-color-bright': 'var(--ivra-text-strong)',
  '--mantine-color-dimmed': 'var(--ivra-text-muted)',
  '--mantine-color-placeholder': 'var(--ivra-text-faint)',
  '--mantine-color-anchor': 'var(--ivra-accent)',
  '--mantine-color-error': 'var(--ivra-danger)',
  '--mantine-color-success': 'var(--ivra-success)',
  '--mantine-color-default': 'light-dark(var(--ivra-raised), var(--ivra-hover))',
  '--mantine-color-default-hover': 'light-dark(var(--ivra-chrome), var(--ivra-selected))',
  '--mantine-color-default-color': 'var(--ivra-text)',
  '--mantine-color-default-border': 'var(--ivra-line-strong)',
  '--mantine-color-disabled': 'var(--ivra-fill)',
  '--mantine-color-disabled-color': 'var(--ivra-text-disabled)',
  '--mantine-color-disabled-border': 'var(--ivra-line)',
  '--mantine-color-gray-text': 'var(--ivra-text-muted)',
  '--mantine-color-gray-light': 'var(--ivra-fill)',
  '--mantine-color-gray-light-hover': 'var(--ivra-selected)',
  '--mantine-color-gray-light-color': 'var(--ivra-text-muted)',
  ...Object.fromEntries(Object.entries(TONES).flatMap(([color, tone]) => toneVariables(color, tone))),
}

// Mantine defines its colours per scheme, so they must be overridden per scheme too.
export const cssVariables: CSSVariablesResolver = () => ({ variables: {}, light: colorVariables, dark: colorVariables })

/**
 * Gives pairs of variable name and value for one colour. For 'teal' with the tone 'accent', one
 * pair is `--mantine-color-teal-light` with `var(--ivra-accent-soft)`. A new tone needs three
 * tokens in the stylesheet: the plain one, `-soft` and `-solid`. If one is absent, the variables
 * that refer to it have no valid value.
 */
function toneVariables(color: string, tone: string) {
  const text = `var(--ivra-${tone})`
  const soft = `var(--ivra-${tone}-soft)`
  const solid = `var(--ivra-${tone}-solid)`
  // The keys become the last part of the variable names, so they must match Mantine's variants
  // exactly. The hover colours are mixed here instead of having tokens: a filled control gets 12%
  // black, a light one the plain tone at 20% opacity.
  return Object.entries({
    text,
    6: text, // Menu items take their text colour from this shade.
    filled: solid,
    'filled-hover': `color-mix(in srgb, ${solid} 88%, black)`,
    light: soft,
    'light-hover': `color-mix(in srgb, ${text} 20%, transparent)`,
    'light-color': text,
    outline: text,
    'outline-hover': soft,
  }).map(([variant, value]) => [`--mantine-color-${color}-${variant}`, value])
}
