import styles from './failure-reason.module.css'

interface Props {
  /** Often the long output of a hook or a test runner. */
  text: string
  maxHeight: number
}

export function FailureReason({ text, maxHeight }: Props) {
  return (
    <pre className={styles.reason} style={{ maxHeight }}>
      {text}
    </pre>
  )
}
