import { lazy, Suspense } from 'react'

const EpicPanel = lazy(() => import('./epic-panel'))

export function LazyEpicPanel({ epicNumber }: { epicNumber: number }) {
  return (
    <Suspense>
      <EpicPanel epicNumber={epicNumber} />
    </Suspense>
  )
}
