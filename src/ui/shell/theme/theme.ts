import { type CSSVariablesResolver, createTheme, type MantineColorsTuple } from '@mantine/core'

// The icon's blue-green, kept apart from the green of finished work.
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

const dark: MantineColorsTuple = [
  '#c2c2c2',
  '#b0b2b6',
  '#9b9da1',
  '#7f8187',
  '#36383d',
  '#2b2d31',
  '#222326',
  '#191a1c',
  '#121314',
  '#0c0d0e',
]

const fontFamily = '-apple-system, "Segoe UI", Inter, Roboto, "Noto Sans", "Liberation Sans", sans-serif'

/**
 * The look of every window: dense, with 13 px text. As in the component kit itself, size `sm` is the size of normal
 * text and controls; `md` is for text that is read at length, `xs` for remarks.
 */
export const theme = createTheme({
  primaryColor: 'accent',
  primaryShade: { light: 7, dark: 7 },
  colors: { accent, gray, dark },
  respectReducedMotion: true,
  fontFamily,
  fontFamilyMonospace: 'ui-monospace, "SF Mono", Menlo, "Cascadia Mono", Consolas, "Liberation Mono", monospace',
  fontSizes: { xs: '12px', sm: '13px', md: '14px', lg: '16px', xl: '20px' },
  lineHeights: { xs: '1.35', sm: '1.4', md: '1.5', lg: '1.4', xl: '1.3' },
  spacing: { xs: '6px', sm: '8px', md: '12px', lg: '16px', xl: '24px' },
  radius: { xs: '3px', sm: '4px', md: '6px', lg: '10px', xl: '16px' },
  headings: {
    fontFamily,
    fontWeight: '600',
    sizes: {
      h1: { fontSize: '20px', lineHeight: '1.3' },
      h2: { fontSize: '16px', lineHeight: '1.4' },
      h3: { fontSize: '14px', lineHeight: '1.4' },
      h4: { fontSize: '13px', lineHeight: '1.4' },
      h5: { fontSize: '13px', lineHeight: '1.4' },
      h6: { fontSize: '12px', lineHeight: '1.4' },
    },
  },
  components: {
    Text: { defaultProps: { size: 'sm' } },
    Anchor: { defaultProps: { inherit: true } },
    Modal: { defaultProps: { centered: true, padding: 'lg', overlayProps: { backgroundOpacity: 0.4 } } },
    Tooltip: { defaultProps: { openDelay: 400 } },
    Menu: { defaultProps: { shadow: 'md' } },
    Switch: { defaultProps: { withThumbIndicator: false } },
    Table: { defaultProps: { verticalSpacing: 5 } },
  },
})

/**
 * Three surfaces lie on each other: `--ivra-chrome` around the panes, `--ivra-elevated` for panes, and
 * `--ivra-raised` for what stands out on a pane.
 */
export const cssVariables: CSSVariablesResolver = ({ colors }) => ({
  variables: {},
  light: {
    ...tints(Object.keys(colors), { from: 6, text: 8 }),
    '--mantine-color-yellow-light-color': '#8f5600',
    '--ivra-chrome': '#f7f8fa',
    '--ivra-elevated': '#ffffff',
    '--ivra-raised': '#ffffff',
    '--ivra-line': 'var(--mantine-color-gray-3)',
    '--ivra-hover': 'var(--mantine-color-gray-1)',
    '--ivra-focus': 'var(--mantine-color-accent-6)',
    '--mantine-color-error': '#e03131',
    '--mantine-color-success': '#2b8a3e',
    '--mantine-color-red-filled': '#d42f2f',
    '--mantine-color-red-filled-hover': '#bd2626',
  },
  dark: {
    ...tints(Object.keys(colors), { from: 5, text: 3 }),
    '--ivra-chrome': '#121314',
    '--ivra-elevated': '#191a1c',
    '--ivra-raised': '#222326',
    '--ivra-line': 'var(--mantine-color-dark-4)',
    '--ivra-hover': 'var(--mantine-color-dark-5)',
    '--ivra-focus': 'var(--mantine-color-accent-4)',
    '--mantine-color-error': '#fa5252',
    '--mantine-color-success': '#40c057',
    '--mantine-color-default': 'var(--mantine-color-dark-5)',
    '--mantine-color-default-hover': 'var(--mantine-color-dark-4)',
    '--mantine-color-default-border': '#3f4147',
    '--mantine-color-disabled': 'var(--mantine-color-dark-5)',
    '--mantine-color-red-filled': '#c92a2a',
    '--mantine-color-red-filled-hover': '#b32424',
  },
})

/** Quiet backgrounds for badges, alerts and light buttons, which fit every surface. */
function tints(colors: string[], shades: { from: number; text: number }) {
  const tint = (color: string, percent: number) =>
    `color-mix(in srgb, var(--mantine-color-${color}-${shades.from}) ${percent}%, transparent)`
  return Object.fromEntries(
    colors.flatMap((color) => [
      [`--mantine-color-${color}-light`, tint(color, 12)],
      [`--mantine-color-${color}-light-hover`, tint(color, 18)],
      [`--mantine-color-${color}-light-color`, `var(--mantine-color-${color}-${shades.text})`],
    ]),
  )
}
