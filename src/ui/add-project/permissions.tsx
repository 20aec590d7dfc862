import { Checkbox, Code } from '@mantine/core'
import { PermissionsPreview } from '@ui/settings'

interface Props {
  merge: boolean
  onChange: (merge: boolean) => void
  /** The file of Claude Code that gets the rules. */
  file?: string
}

export function PermissionsCheckbox({ merge, onChange, file = 'settings.json' }: Props) {
  const label = (
    <>
      Add default permissions to <Code>{file}</Code>
    </>
  )
  return (
    <PermissionsPreview>
      <Checkbox label={label} checked={merge} onChange={(event) => onChange(event.currentTarget.checked)} />
    </PermissionsPreview>
  )
}
