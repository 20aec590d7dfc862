/** The kinds of work that sessions are counted under, in the order of the time chart. */
export const ACTIVITY_CATEGORIES = [
  { key: 'unknown', label: 'Unknown', color: 'var(--ivra-chart-8)' },
  { key: 'planning', label: 'Planning', color: 'var(--ivra-chart-4)' },
  { key: 'ai-code', label: 'AI Coding', color: 'var(--ivra-chart-3)' },
  { key: 'ai-review', label: 'AI Review', color: 'var(--ivra-chart-2)' },
  { key: 'reviewing', label: 'Reviewing', color: 'var(--ivra-chart-6)' },
  { key: 'pairing', label: 'Pairing', color: 'var(--ivra-chart-1)' },
]

export function categoryLabel(key: string): string {
  return ACTIVITY_CATEGORIES.find((category) => category.key === key)?.label ?? key
}
