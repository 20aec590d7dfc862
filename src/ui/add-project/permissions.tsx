import { Checkbox, Code } from '@mantine/core'
import { PermissionsPreview } from '@ui/settings'

interface Props {
  merge: boolean
  onChange: (merge: boolean) => void
}

export function PermissionsCheckbox({ merge, onChange }: Props) {
  const label = (
    <>
      Add default permissions to <Code>settings.json</Code>
    </>
  )
  return (
    <PermissionsPreview>
      <Checkbox label={label} checked={merge} onChange={(event) => onChange(event.currentTarget.checked)} />
    </PermissionsPreview>
  )
}
