/** The kinds of tokens, in the order and colours that the breakdown and the request chart share. */
export const TOKEN_SERIES = [
  { key: 'cacheReadTokens', label: 'Cache Read', colorToken: '--ivra-chart-1' },
  { key: 'cacheWriteTokens', label: 'Cache Write', colorToken: '--ivra-chart-2' },
  { key: 'inputTokens', label: 'Input', colorToken: '--ivra-chart-3' },
  { key: 'outputTokens', label: 'Output', colorToken: '--ivra-chart-4' },
] as const

export const HIT_RATE_SERIES = { label: 'Hit Rate', colorToken: '--ivra-chart-5' } as const
