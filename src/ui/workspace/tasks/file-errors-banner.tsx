import { List } from '@mantine/core'
import { useReadinessStore } from '@ui/project'
import { Banner } from '@ui/shell'

/** Lists the project's files that Ivra could not update: unsafe links and agent files with syntax errors. */
export function FileErrorsBanner({ className }: { className?: string }) {
  const errors = useReadinessStore(({ fileErrors }) => fileErrors)
  if (errors.length === 0) return null
  return (
    <Banner
      className={className}
      tone="warning"
      title="Some project files could not be set up"
      onDismiss={() => useReadinessStore.setState({ fileErrors: [] })}
    >
      Agents may not work as expected. Fix these files, then open the project again.
      <List size="sm" mt={4}>
        {errors.map((error) => (
          <List.Item key={error}>{error}</List.Item>
        ))}
      </List>
    </Banner>
  )
}
