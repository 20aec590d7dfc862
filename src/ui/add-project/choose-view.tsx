/*
 * Shows the three ways to begin a project and passes the choice on to its caller, keeping no state
 * of its own. Only the first brings a value, the path from DirectoryButton; the other two merely
 * report the click.
 */
import { Anchor, Button } from '@mantine/core'
import { AppIcon, SetupCard } from '@ui/shell'
import styles from './add-project.module.css'
import { DirectoryButton } from './directory-button'

interface Props {
  onDirectory: (directory: string) => void
  onClone: () => void
  onTemplates: () => void
}

export function ChooseView({ onDirectory, onClone, onTemplates }: Props) {
  return (
    <SetupCard>
      <AppIcon size={96} />
      <div className={styles.choices}>
        <DirectoryButton size="md" fullWidth onChosen={onDirectory}>
          New project
        </DirectoryButton>
        <Button size="md" fullWidth variant="default" onClick={onClone}>
          Clone repo
        </Button>
        <Anchor component="button" type="button" onClick={onTemplates}>
          Start from a template
        </Anchor>
      </div>
    </SetupCard>
  )
}
