import { Button, TextInput } from '@mantine/core'
import { IconButton, SectionHeading } from '@ui/shell'
import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react'
import { type CommandDraft, emptyCommand, type RunConfigDraft } from './run-config-draft'
import styles from './run-configs.module.css'

/** The fields of one configuration. */
export function RunConfigFormFields({
  draft,
  onChange,
}: {
  draft: RunConfigDraft
  onChange(draft: RunConfigDraft): void
}) {
  const { commands } = draft
  const setCommands = (changed: CommandDraft[]) => onChange({ ...draft, commands: changed })
  return (
    <div className={styles.fields}>
      <TextInput
        label="Configuration Name"
        placeholder="e.g. Full Stack Dev"
        autoFocus={!draft.configId}
        value={draft.name}
        onChange={(event) => onChange({ ...draft, name: event.target.value })}
      />
      <SectionHeading className={styles.heading}>Commands</SectionHeading>
      {commands.map((row, index) => {
        const edit = (fields: Partial<CommandDraft>) => setCommands(commands.with(index, { ...row, ...fields }))
        const moveTo = (place: number) => setCommands(commands.toSpliced(index, 1).toSpliced(place, 0, row))
        return (
          <div key={row.tempId} className={styles.command}>
            <TextInput
              aria-label="Name"
              placeholder="Name"
              value={row.name}
              onChange={(event) => edit({ name: event.target.value })}
            />
            <TextInput
              aria-label="Command"
              placeholder="e.g. npm install --no-save && npm run dev"
              classNames={{ input: styles.commandLine }}
              spellCheck={false}
              value={row.command}
              onChange={(event) => edit({ command: event.target.value })}
            />
            <div className={styles.rowButtons}>
              <IconButton icon={ArrowUp} label="Move up" disabled={index === 0} onClick={() => moveTo(index - 1)} />
              <IconButton
                icon={ArrowDown}
                label="Move down"
                disabled={index === commands.length - 1}
                onClick={() => moveTo(index + 1)}
              />
              <IconButton
                icon={X}
                label="Remove command"
                danger
                onClick={() => setCommands(commands.toSpliced(index, 1))}
              />
            </div>
          </div>
        )
      })}
      <Button
        className={styles.add}
        variant="subtle"
        color="gray"
        size="compact-sm"
        leftSection={<Plus size={14} />}
        onClick={() => setCommands([...commands, emptyCommand()])}
      >
        Add Command
      </Button>
    </div>
  )
}
