import { Button, Code, Group, Stack, Text, Title } from '@mantine/core'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { reportRendererError } from './error-reporting'
import styles from './errors.module.css'

interface Props {
  /** Named in the error's report. */
  name: string
  /** Whether the fallback fills the window, or takes the place of one panel. */
  fallback: 'full' | 'inline'
  children: ReactNode
}

export class ErrorBoundary extends Component<Props, { error: Error | null }> {
  override state = { error: null as Error | null }

  static getDerivedStateFromError(error: unknown) {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    const { message, stack } = ErrorBoundary.getDerivedStateFromError(error).error
    const stacks = [stack, componentStack].filter(Boolean).join('\n\n--- Component Stack ---\n')
    void reportRendererError(message, stacks, this.props.name, location.hash)
  }

  override render() {
    const { error } = this.state
    if (!error) return this.props.children

    const inline = this.props.fallback === 'inline'
    return (
      <Stack className={styles.fallback} data-inline={inline || undefined} align="center" gap="md" role="alert">
        <Title order={1}>Something broke</Title>
        <Text c="dimmed">
          An unexpected error occurred{inline ? ' in this panel.' : '. You can reload to try again.'}
        </Text>
        <Code block className={styles.message} mah={120}>
          {error.message}
        </Code>
        <Group gap="sm">
          {inline && (
            <Button variant="default" onClick={() => this.setState({ error: null })}>
              Dismiss
            </Button>
          )}
          <Button onClick={() => location.reload()}>Reload</Button>
        </Group>
      </Stack>
    )
  }
}
