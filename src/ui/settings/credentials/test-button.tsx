/*
 * Gives credential forms a shared test button, which blocks clicks while a test runs, and a banner
 * for the outcome.
 */
import { Button, Loader } from '@mantine/core'
import { Banner } from '@ui/shell'
import type { TestResult } from './store-tested-credential'

interface Props {
  isTesting: boolean
  disabled?: boolean
  onClick(): void
}

export function TestButton({ isTesting, disabled, onClick }: Props) {
  return (
    <Button
      fullWidth
      disabled={disabled || isTesting}
      leftSection={isTesting && <Loader size={12} />}
      onClick={onClick}
    >
      {isTesting ? 'Testing…' : 'Test Connection'}
    </Button>
  )
}

/**
 * Draws nothing until there is a result; the service's message is shown as it came.
 */
export function TestResultBanner({ result }: { result: TestResult | undefined }) {
  return result && <Banner tone={result.success ? 'success' : 'danger'}>{result.message}</Banner>
}
