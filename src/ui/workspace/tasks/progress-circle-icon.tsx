import type { QueueGroupKey } from '@ui/project'

type Fill = 0 | 25 | 50 | 75 | 100

/** The filled percentage of the circle for issues in each column. */
export const COLUMN_PROGRESS: Record<QueueGroupKey, Fill> = {
  worker: 25,
  in_progress: 50,
  reviewer: 75,
  'human-review': 100,
  done: 100,
}

const CENTRE = 12
const PROGRESS_CIRCLE_RADIUS = 7

/** The end point of the filled slice, which starts at twelve o'clock and runs clockwise. */
const SLICE_ENDS = { 25: [1, 0], 50: [0, 1], 75: [-1, 0] } as const

interface Props {
  size?: number
  fill?: Fill
  /** The current text colour when not given. */
  color?: string
}

export function ProgressCircleIcon({ size = 16, fill = 0, color = 'currentColor' }: Props) {
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" fill="none" aria-hidden="true">
      <circle cx={CENTRE} cy={CENTRE} r={10} stroke={color} strokeWidth={2} />
      {fill === 100 && <circle cx={CENTRE} cy={CENTRE} r={PROGRESS_CIRCLE_RADIUS} fill={color} />}
      {fill !== 0 && fill !== 100 && <path d={slice(fill)} fill={color} />}
    </svg>
  )
}

function slice(fill: keyof typeof SLICE_ENDS): string {
  const radius = PROGRESS_CIRCLE_RADIUS
  const [x, y] = SLICE_ENDS[fill].map((offset) => CENTRE + offset * radius)
  const isLarge = fill > 50 ? 1 : 0
  return `M ${CENTRE} ${CENTRE} V ${CENTRE - radius} A ${radius} ${radius} 0 ${isLarge} 1 ${x} ${y} Z`
}
