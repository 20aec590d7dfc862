/*
 * Draws the token counts of a session's requests as stacked areas, with the cache hit rate as a
 * line on a second axis. One effect creates an empty chart when the component mounts and destroys
 * it on unmount; the other fills that chart again whenever the requests or the colour scheme
 * change. Both reach it through a ref, so new data updates the existing chart instead of building
 * another. Colours are looked up at each fill, because a canvas does not follow CSS variables by
 * itself.
 */
import { useComputedColorScheme } from '@mantine/core'
import { cacheHitRate } from '@shared/token-counts'
import { readColorToken } from '@ui/shell'
import {
  CategoryScale,
  Chart,
  type ChartData,
  type ChartOptions,
  Filler,
  LinearScale,
  LineController,
  LineElement,
  PointElement,
  Tooltip,
} from 'chart.js'
import { useEffect, useRef } from 'react'
import type { RequestCost } from './session-cost-data'
import { HIT_RATE_SERIES, TOKEN_SERIES } from './token-series'

// Chart.js knows only the parts registered here. A new scale, chart type or plugin in the options
// below has to be added to this list too.
Chart.register(CategoryScale, Filler, LinearScale, LineController, LineElement, PointElement, Tooltip)

const compact = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 })

export default function RequestTokenChart({ requests }: { requests: RequestCost[] }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const chart = useRef<Chart<'line'>>(undefined)
  const scheme = useComputedColorScheme()

  useEffect(() => {
    if (!canvas.current) return
    Chart.defaults.font.family = getComputedStyle(canvas.current).fontFamily
    Chart.defaults.font.size = 11
    chart.current = new Chart(canvas.current, { type: 'line', data: { datasets: [] } })
    return () => chart.current?.destroy()
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the colour tokens change with the scheme
  useEffect(() => {
    // Mantine switches the scheme in an effect of its own, which runs after this one.
    const frame = requestAnimationFrame(() => {
      if (!chart.current) return
      chart.current.data = dataOf(requests)
      chart.current.options = chartOptions()
      chart.current.resize()
      chart.current.update()
    })
    return () => cancelAnimationFrame(frame)
  }, [requests, scheme])

  return <canvas ref={canvas} role="img" aria-label="Tokens and cache hit rate of each request" />
}

function dataOf(requests: RequestCost[]): ChartData<'line'> {
  // The rate is cumulative, so the callback below adds to these sums and relies on running in
  // request order. With cache reads of 100 and then 300, the second point is worked out from 400,
  // not from 300.
  const sums = { inputTokens: 0, cacheWriteTokens: 0, cacheReadTokens: 0 }
  const hitRatesSoFar = requests.map((request) => {
    sums.inputTokens += request.inputTokens
    sums.cacheWriteTokens += request.cacheWriteTokens
    sums.cacheReadTokens += request.cacheReadTokens
    return cacheHitRate(sums)
  })
  // The first area is filled down to the axis and each later one down to the dataset before it,
  // which makes every band show just its own kind of token.
  const areas = TOKEN_SERIES.map(({ key, label, colorToken }, index) => {
    const color = readColorToken(colorToken)
    return {
      label,
      data: requests.map((request) => request[key]),
      borderColor: color,
      borderWidth: 1,
      backgroundColor: `color-mix(in srgb, ${color} 45%, transparent)`,
      fill: index === 0 ? 'origin' : '-1',
    }
  })
  const { label, colorToken } = HIT_RATE_SERIES
  // The negative order draws the line above the areas, although it comes last in the array.
  const rate = { label, data: hitRatesSoFar, yAxisID: 'rate', borderColor: readColorToken(colorToken), order: -1 }
  return { labels: requests.map(({ index }) => index), datasets: [...areas, rate] }
}

function chartOptions(): ChartOptions<'line'> {
  const color = readColorToken('--ivra-text-faint')
  const onTooltip = readColorToken('--ivra-on-solid')
  // Spread first into each axis. The token axis then sets its own grid, which replaces the hidden
  // one, so the horizontal lines belong to that axis alone.
  const bare = { border: { display: false }, grid: { display: false } }
  return {
    animation: false,
    maintainAspectRatio: false,
    interaction: { mode: 'index', intersect: false },
    elements: { point: { radius: 0, hoverRadius: 0 }, line: { cubicInterpolationMode: 'monotone', borderWidth: 2 } },
    scales: {
      x: { ...bare, ticks: { color, maxRotation: 0, maxTicksLimit: 12 } },
      y: {
        ...bare,
        stacked: true,
        beginAtZero: true,
        grid: { color: readColorToken('--ivra-chart-grid') },
        title: { display: true, text: 'Tokens', color },
        ticks: { color, maxTicksLimit: 6, callback: (value) => compact.format(Number(value)) },
      },
      rate: {
        ...bare,
        position: 'right',
        min: 0,
        max: 100,
        title: { display: true, text: 'Cache Hit %', color },
        ticks: { color, stepSize: 25, callback: (value) => `${value}%` },
      },
    },
    plugins: {
      tooltip: {
        backgroundColor: readColorToken('--ivra-inverse'),
        titleColor: onTooltip,
        bodyColor: onTooltip,
        boxPadding: 4,
        // Restores the array order, which the negative order of the hit rate would otherwise
        // change.
        itemSort: (a, b) => a.datasetIndex - b.datasetIndex,
        callbacks: {
          title: ([item]) => `Request ${item?.label}`,
          // The raw value is the band's own count, not its stacked height: 1234 reads 1.2K, and a
          // rate of 87.26 reads 87.3%.
          label: ({ dataset, raw }) =>
            `${dataset.label}: ${dataset.yAxisID === 'rate' ? `${Number(raw).toFixed(1)}%` : compact.format(Number(raw))}`,
          // The areas have a translucent fill, so the swatch takes the solid border colour
          // instead.
          labelColor: ({ dataset }) => ({
            borderColor: String(dataset.borderColor),
            backgroundColor: String(dataset.borderColor),
          }),
        },
      },
    },
  }
}
