import { lazyComponent } from '@ui/shell'

export const LazyEpicPanel = lazyComponent(() => import('./epic-panel'))
