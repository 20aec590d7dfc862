import { Code, Collapse, Text, UnstyledButton } from '@mantine/core'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import styles from './permissions-preview.module.css'

interface Props {
  /** The control that applies the rules. */
  children: ReactNode
  /** Names the commands that the control allows, when its own label does not say what it does. */
  explanation?: ReactNode
}

/** Shows a control beside a toggle that unfolds the recommended permission rules. */
export function PermissionsPreview({ children, explanation }: Props) {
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
      <Text size="xs" c="dimmed" mt={4}>
        {explanation ? (
          <>{explanation} These</>
        ) : (
          <>
            <Code>git</Code> and <Code>npm</Code>
          </>
        )}{' '}
        can start any program, so agents can then do anything that you can, without asking.
      </Text>
      <Collapse expanded={open}>
        <Code block mt={6} mah={180}>
          {RECOMMENDED_PERMISSIONS.map((rule) => `  "${rule}"`).join('\n')}
        </Code>
      </Collapse>
    </div>
  )
}
