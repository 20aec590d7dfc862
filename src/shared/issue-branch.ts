/** The issues that a branch's name mentions. `prefix` is that of the tracker's keys, or "ISSUE" where it has only numbers. */
export function issuesInBranch(branch: string, prefix: string): number[] {
  // People also name branches "issue-12", and may mean the host's issue.
  const pattern =
    prefix === 'ISSUE' ? /(?:^|\/)ISSUE-(\d+)(?=-|$)/g : new RegExp(`${prefix.replace(/\W/g, '\\$&')}-(\\d+)\\b`, 'gi')
  return [...branch.matchAll(pattern)].map(([, number]) => Number(number))
}
