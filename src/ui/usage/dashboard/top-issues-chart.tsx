/*
 * Lists the groups it is given as buttons with cost bars, the costliest first, and reports the key
 * of a clicked one to its parent.
 */
import styles from '../cards.module.css'
import { Bar, ChartCard } from '../chart-card'
import type { IssueUsageGroup } from '../usage-groups'
import { formatCostCents } from '../usage-texts'

export function TopIssuesChart({ groups, onChoose }: { groups: IssueUsageGroup[]; onChoose(groupKey: string): void }) {
  // Sorts a copy, since the array belongs to the parent. The first entry then sets the scale of
  // the bars, or 0 when there is none.
  const sorted = groups.toSorted((a, b) => b.costCents - a.costCents)
  const largest = sorted[0]?.costCents ?? 0
  return (
    <ChartCard title="Top Issues by Cost" isEmpty={groups.length === 0}>
      <div className={styles.bars}>
        {sorted.map(({ groupKey, issueKey, title, costCents }) => (
          <button key={groupKey} type="button" title={title} onClick={() => onChoose(groupKey)}>
            <span>{issueKey}</span>
            <Bar value={costCents} largest={largest} segments={[{ value: costCents, color: 'var(--ivra-chart-1)' }]} />
            <span className={styles.amount}>{formatCostCents(costCents)}</span>
          </button>
        ))}
      </div>
    </ChartCard>
  )
}
