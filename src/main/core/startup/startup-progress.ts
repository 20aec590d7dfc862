/** The user's progress from the start-up page to the first project. */
export interface StartupProgress {
  initialized: boolean
  firstProjectOpened: boolean
  /** The user asked for another project, so the start-up page must not open the last one by itself. */
  showProjectPicker: boolean
  /** Directories chosen in the menu, for start-up windows whose page has not loaded yet. */
  pendingDirectories: Map<number, string>
}
