/*
 * Reads the stylesheet as text and checks in both schemes that each listed text colour reaches a
 * contrast of 4.5 to 1 on its background. Rows of `USES` go to `luminance`, which blends the
 * layers from the channels that `channelsOf` parses.
 */
import { describe, expect, it } from 'vitest'
import css from './tokens.css?raw'

const SURFACES = ['chrome', 'sunken', 'pane', 'raised', 'overlay']
const TONES = ['accent', 'info', 'success', 'warning', 'danger', 'violet']
const SYNTAX = ['keyword', 'string', 'number', 'function', 'type', 'property', 'tag'].map((name) => `syntax-${name}`)

/** Each row is a text colour, followed by the layers behind it from back to front. */
const USES = [
  ...['text-strong', 'text', 'text-muted', 'text-faint', ...TONES].flatMap((text) => SURFACES.map((on) => [text, on])),
  ...TONES.flatMap((tone) => ['pane', 'raised'].map((on) => [tone, on, `${tone}-soft`])),
  ...TONES.map((tone) => ['on-solid', `${tone}-solid`]),
  ...SYNTAX.flatMap((text) => ['added', 'removed'].map((change) => [text, 'sunken', `diff-${change}-line`])),
  ...SURFACES.map((on) => ['text-muted', on, 'selected']),
  ['text-faint', 'chrome', 'selected'],
  ['on-solid', 'inverse'],
]

describe.each(['light', 'dark'] as const)('the %s scheme', (scheme) => {
  it('gives all text the contrast of WCAG AA', () => {
    const tooWeak = USES.filter(([text = '', ...layers]) => {
      // Taking the larger value as numerator makes the check work for dark text on light and the
      // reverse. Black on white gives 1.05 / 0.05 = 21.
      const both = [luminance([text], scheme), luminance(layers, scheme)]
      return (Math.max(...both) + 0.05) / (Math.min(...both) + 0.05) < 4.5
    })
    // Comparing with an empty list makes a failure print the rows that are too weak.
    expect(tooWeak).toEqual([])
  })
})

/** The relative luminance of tokens painted over each other. */
function luminance(tokens: string[], scheme: 'light' | 'dark'): number {
  const layers = tokens.map((token) => channelsOf(token, scheme))
  // Each channel is blended from back to front before it is made linear. A layer of 1 with alpha
  // 0.5 over 0.2 gives 0.2 + 0.8 * 0.5 = 0.6.
  return [0.2126, 0.7152, 0.0722].reduce((sum, weight, channel) => {
    const value = layers.reduce((below, layer) => below + ((layer[channel] ?? 0) - below) * (layer[3] ?? 1), 0)
    return sum + weight * (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
  }, 0)
}

function channelsOf(token: string, scheme: 'light' | 'dark'): number[] {
  // A token with a single colour uses it for both schemes. Eight digits yield a fourth channel,
  // the alpha; with six it is absent and `luminance` takes the layer as opaque.
  const [, light, dark = light] = new RegExp(`--ivra-${token}: (?:light-dark\\()?#(\\w+)(?:, #(\\w+))?`).exec(css) ?? []
  const bytes = (scheme === 'light' ? light : dark)?.match(/../g)
  if (!bytes) throw new Error(`--ivra-${token} is not a hexadecimal colour`)
  return bytes.map((byte) => Number.parseInt(byte, 16) / 255)
}
