/*
 * Draws the time spent per category as an SVG: a pie when the rows cover one day, stacked bands
 * over a time axis otherwise. stackTimeSpent turns the rows into days whose bands hold running
 * totals in minutes, in the order of the categories returned beside them. Both drawings use those
 * totals directly, as angles or as heights, and partsOf supplies their tooltip texts. Days and
 * categories must therefore come from the same call.
 */
import { memo } from 'react'
import { ChartCard } from '../chart-card'
import { formatMinutesDuration } from '../usage-texts'
import styles from './dashboard.module.css'
import { labelledDays, type StackedDay, stackTimeSpent, type TimeRow, tickStep } from './time-series'

type Categories = ReturnType<typeof stackTimeSpent>['categories']

// In the units of a drawing of 400 × 180.
const PLOT = { left: 40, top: 10, width: 350, height: 146 }
const PIE = { x: 200, y: 83, radius: 69 }
const DAY_LABEL_Y = 176

/** A pie for one day, stacked bands for several. */
export const TimeSpentChart = memo(function TimeSpentChart({ rows }: { rows: TimeRow[] }) {
  const { categories, days } = stackTimeSpent(rows)
  const onlyDay = days.length === 1 && days[0]
  return (
    <ChartCard title="Time Spent" isEmpty={categories.length === 0} legend={categories}>
      <svg className={styles.timeChart} viewBox="0 0 400 180" role="img" aria-label="Time spent by kind of work">
        {onlyDay ? <Pie day={onlyDay} categories={categories} /> : <Bands days={days} categories={categories} />}
      </svg>
    </ChartCard>
  )
})

function Pie({ day, categories }: { day: StackedDay; categories: Categories }) {
  const { x, y, radius } = PIE
  // The angle runs clockwise from twelve o'clock: 15 of 60 minutes is a quarter turn and gives the
  // point 269, 83.
  const pointAt = (minutes: number) => {
    const angle = (minutes / day.total) * 2 * Math.PI
    return `${x + radius * Math.sin(angle)} ${y - radius * Math.cos(angle)}`
  }
  return partsOf(day, categories).map(({ key, color, text, from, to }) => {
    const paint = { fill: color, fillOpacity: 0.85, children: <title>{text}</title> }
    // An arc of 360° draws nothing.
    if (to - from === day.total) return <circle key={key} cx={x} cy={y} r={radius} {...paint} />
    // The large-arc flag must be 1 beyond half the day, or SVG would take the short way round
    // between the two points.
    const arc = `A ${radius} ${radius} 0 ${to - from > day.total / 2 ? 1 : 0} 1 ${pointAt(to)}`
    return <path key={key} d={`M ${x} ${y} L ${pointAt(from)} ${arc} Z`} {...paint} />
  })
}

function Bands({ days, categories }: { days: StackedDay[]; categories: Categories }) {
  const step = tickStep(Math.max(...days.map(({ total }) => total)))
  // Needs at least two days, as the first lies on the left edge and the last on the right; a
  // single day goes to the pie.
  const dayWidth = PLOT.width / (days.length - 1)
  const xOf = (index: number) => PLOT.left + index * dayWidth
  // SVG counts y downwards, so zero minutes lies at 156 and four steps at 10. With a largest day
  // of 100 minutes the step is 50, and 100 lands halfway, at 83.
  const yOf = (minutes: number) => PLOT.top + PLOT.height - (minutes / (4 * step)) * PLOT.height
  // A band's outline follows its upper edge from left to right and returns along the lower one,
  // hence the reversed second list in the polygon.
  const edgeOf = (band: number, edge: 'from' | 'to') =>
    days.map(({ bands }, index) => `${xOf(index)},${yOf(bands[band]?.[edge] ?? 0)}`)
  return (
    <>
      {[0, step, 2 * step, 3 * step, 4 * step].map((tick) => (
        <g key={tick}>
          <line x1={PLOT.left} x2={PLOT.left + PLOT.width} y1={yOf(tick)} y2={yOf(tick)} />
          <text x={PLOT.left - 6} y={yOf(tick)} textAnchor="end" dominantBaseline="middle">{`${tick}m`}</text>
        </g>
      ))}
      {categories.map(({ key, label, color }, band) => (
        <polygon
          key={key}
          points={[...edgeOf(band, 'to'), ...edgeOf(band, 'from').reverse()].join(' ')}
          fill={color}
          fillOpacity={0.7}
          stroke={color}
          // On narrower days the outlines would cover the bands.
          strokeWidth={dayWidth < 4 ? 0 : 1}
          strokeLinejoin="round"
        >
          <title>{label}</title>
        </polygon>
      ))}
      {labelledDays(days.length).map((index) => (
        <text key={index} x={xOf(index)} y={DAY_LABEL_Y} textAnchor="middle">
          {days[index]?.day.slice(5)}
        </text>
      ))}
      {days.map((day, index) => {
        // A day's hover area reaches half a day to both sides, cut off at the plot's edges. Of
        // three days the middle one covers 127.5 to 302.5.
        const [left, right] = [xOf(Math.max(0, index - 0.5)), xOf(Math.min(days.length - 1, index + 0.5))]
        const lines = partsOf(day, categories).map(({ text }) => text)
        return (
          <rect key={day.day} x={left} y={PLOT.top} width={right - left} height={PLOT.height}>
            <title>{[day.day, ...lines, `Total: ${formatMinutesDuration(day.total)}`].join('\n')}</title>
          </rect>
        )
      })}
    </>
  )
}

/** The categories that have time on a day. */
function partsOf({ bands }: StackedDay, categories: Categories) {
  // The index pairs a category with its band; an empty array makes flatMap drop a category without
  // time.
  return categories.flatMap((category, index) => {
    const { from = 0, to = 0 } = bands[index] ?? {}
    return to > from ? { ...category, from, to, text: `${category.label}: ${formatMinutesDuration(to - from)}` } : []
  })
}
