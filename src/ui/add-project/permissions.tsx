import { Checkbox, Code, Collapse, UnstyledButton } from '@mantine/core'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import styles from './add-project.module.css'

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

/** Lets the user see what the control beside it is about. */
export function PermissionsPreview({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState(false)
  return (
    <div>
      <div className={styles.preview}>
        {children}
        <UnstyledButton aria-expanded={open} onClick={() => setOpen(!open)}>
          Show
          <ChevronRight size={14} />
        </UnstyledButton>
      </div>
      <Collapse expanded={open}>
        <Code block mt={6} mah={180}>
          {RECOMMENDED_PERMISSIONS.map((rule) => `  "${rule}"`).join('\n')}
        </Code>
      </Collapse>
    </div>
  )
}
