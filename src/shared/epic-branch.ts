/** Reads an epic's branch name, "epic/<issue key>-<words>". A pull request into one belongs to a sub-issue. */
export function parseEpicBranch(branch: string): { isEpicSubtaskPr: boolean; epicNumber?: number } {
  if (!branch.startsWith('epic/')) return { isEpicSubtaskPr: false }
  const digits = /^epic\/(?:\w+-)?(\d+)-/.exec(branch)?.[1]
  return digits ? { isEpicSubtaskPr: true, epicNumber: Number(digits) } : { isEpicSubtaskPr: true }
}
