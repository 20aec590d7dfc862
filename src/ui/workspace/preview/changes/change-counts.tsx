import styles from './changes.module.css'

/** "1 file", "1,200 files" */
export const countOf = (count: number, noun: string) =>
  `${count.toLocaleString('en-US')} ${noun}${count === 1 ? '' : 's'}`

/** Added and removed lines. */
export function ChangeCounts({ added, removed }: { added: number; removed: number }) {
  return (
    <span className={`tabular ${styles.counts}`}>
      <ins data-zero={added === 0 || undefined}>+{added}</ins>{' '}
      <del data-zero={removed === 0 || undefined}>−{removed}</del>
    </span>
  )
}
