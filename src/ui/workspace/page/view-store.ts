import { createStore } from '@ui/shell'

/** Which of the project's views the window shows. */
export type ActiveView = 'tasks'

interface ViewState {
  activeView: ActiveView
  /** The number of the issue whose details are open on the board. */
  selectedIssue: string | null
  show(view: ActiveView): void
  selectIssue(issueNumber: string | null): void
}

export const useViewStore = createStore<ViewState>((set) => ({
  activeView: 'tasks',
  selectedIssue: null,
  show: (activeView) => set({ activeView }),
  selectIssue: (selectedIssue) => set({ selectedIssue }),
}))
