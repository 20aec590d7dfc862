import { friendlyModelName } from '@shared/models'
import type { QueryUsageDailyChartResponse } from '@shared/schema/havrindel/v1/claude_cost_pb'
import styles from '../cards.module.css'
import { Bar, ChartCard } from '../chart-card'
import { type Pricing, rowCostCents, sumCostCents } from '../pricing'
import { groupRows } from '../usage-groups'
import { formatCostCents } from '../usage-texts'

/** The number of the theme's chart colour that a model always has, by the beginning of its id. */
const MODEL_SERIES = { 'claude-opus-4-6': 2, 'claude-sonnet-5': 1, 'claude-sonnet-4-6': 4, 'claude-haiku-4-5': 6 }
const ALL_SERIES = [2, 3, 4, 5, 1, 7, 6, 8]
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

export function DailyCostChart({ daily, pricing }: { daily: QueryUsageDailyChartResponse; pricing: Pricing }) {
  // The main process sends one or two rows per day and model, sorted by both.
  const rows = daily.rows.map((row) => ({ day: row.day, model: row.model, costCents: rowCostCents(row, pricing) }))
  const days = groupRows(rows, ({ day }) => day)
  const largest = Math.max(...days.map(sumCostCents))
  const colors = modelColors([...new Set(rows.map(({ model }) => model))].sort())
  return (
    <ChartCard
      title={dailyCostTitle(daily.effectiveDateMin, daily.effectiveDateMax)}
      isEmpty={rows.length === 0}
      legend={[...colors].map(([model, color]) => ({ label: modelLegendLabel(model), color, title: model }))}
    >
      <div className={styles.bars}>
        {days.map((costs) => (
          <div key={costs[0].day}>
            <time dateTime={costs[0].day}>{costs[0].day.slice(5)}</time>
            <Bar
              value={sumCostCents(costs)}
              largest={largest}
              segments={groupRows(costs, ({ model }) => model)
                .map((ofModel) => ({ model: ofModel[0].model, costCents: sumCostCents(ofModel) }))
                .filter(({ costCents }) => costCents > 0)
                .map(({ model, costCents }) => ({
                  value: costCents,
                  color: colors.get(model) ?? '',
                  title: `${model}: ${formatCostCents(costCents)}`,
                }))}
            />
            <span className={styles.amount}>{formatCostCents(sumCostCents(costs))}</span>
          </div>
        ))}
      </div>
    </ChartCard>
  )
}

function dailyCostTitle(first: string, last: string): string {
  if (!first || !last) return 'Daily Cost'
  // Not `toLocaleDateString`, whose first call in a window takes a whole frame.
  const format = (day: string) => `${MONTHS[Number(day.slice(5, 7)) - 1]} ${Number(day.slice(8))}`
  return first === last ? `Daily Cost (${format(first)})` : `Daily Cost (${format(first)} – ${format(last)})`
}

/** Models without a colour of their own take the unused ones, so that up to eight can be told apart. */
function modelColors(models: string[]): Map<string, string> {
  const fixed = models.map((model) => Object.entries(MODEL_SERIES).find(([prefix]) => model.startsWith(prefix))?.[1])
  const unused = ALL_SERIES.filter((series) => !fixed.includes(series))
  return new Map(
    models.map((model, index) => {
      const isFirstOfItsColor = fixed[index] && fixed.indexOf(fixed[index]) === index
      const series = isFirstOfItsColor ? fixed[index] : (unused.shift() ?? ALL_SERIES[index % ALL_SERIES.length])
      return [model, `var(--ivra-chart-${series})`]
    }),
  )
}

/** Whole, or different versions of a model would look the same. */
function modelLegendLabel(model: string): string {
  return (friendlyModelName(model) ?? '').replace(/^claude-/, '')
}
