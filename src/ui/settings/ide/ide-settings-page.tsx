import { Button, Switch, TextInput } from '@mantine/core'
import type { IdeConfiguration } from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { Banner, IconButton } from '@ui/shell'
import { Check, Pencil, Plus, Trash2, X } from 'lucide-react'
import { type FormEvent, type ReactNode, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import form from '../form/form.module.css'
import { SettingsCard, SettingsPane } from '../form/settings-layout'
import { StarButton } from '../form/star-button'
import { findDefaultIdeConfig, useIdeConfigs, useIdeConfigsStore } from './ide-configs-store'
import { IdeIcon } from './ide-icon'
import styles from './ide-settings.module.css'

export function IdeSettingsPage() {
  const configs = useIdeConfigs()
  const { loaded, createConfig } = useIdeConfigsStore()
  const [editedId, setEditedId] = useState<string>()
  const [isAdding, setAdding] = useState(false)
  const addButton = useRef<HTMLButtonElement>(null)

  function stopAdding() {
    flushSync(() => setAdding(false))
    addButton.current?.focus()
  }
  return (
    <SettingsPane
      title="IDEs / Editors"
      description='Configure which IDEs are available from the "Open" button in the session toolbar, and for opening files from chat and PR views. Toggle the switch to show or hide an IDE in the toolbar menu.'
    >
      {loaded && (
        <div className={styles.list}>
          {(configs.length > 0 || isAdding) && (
            <SettingsCard>
              {configs.map((ide) => (
                <IdeConfigRow
                  key={ide.id}
                  ide={ide}
                  isEdited={ide.id === editedId}
                  onEdit={() => setEditedId(ide.id)}
                  onEditEnd={() => setEditedId((latest) => (latest === ide.id ? undefined : latest))}
                />
              ))}
              {isAdding && <IdeForm name="" command="" onSave={createConfig} onClose={stopAdding} />}
            </SettingsCard>
          )}
          <Button
            ref={addButton}
            variant="default"
            leftSection={<Plus size={14} />}
            disabled={isAdding}
            onClick={() => setAdding(true)}
          >
            Add IDE
          </Button>
          {configs.length > 0 && !findDefaultIdeConfig(configs) && (
            <Banner tone="warning">No default IDE is set. Click a star to set one.</Banner>
          )}
        </div>
      )}
    </SettingsPane>
  )
}

interface IdeConfigRowProps {
  ide: IdeConfiguration
  isEdited: boolean
  onEdit(): void
  onEditEnd(): void
}

function IdeConfigRow({ ide, isEdited, onEdit, onEditEnd }: IdeConfigRowProps) {
  const { setDefault, updateConfig, deleteConfig } = useIdeConfigsStore.getState()
  const { id, name, command, isDefault, isActive } = ide
  const editButton = useRef<HTMLButtonElement>(null)
  const activeSwitch = (
    <Switch
      aria-label={`Show ${name} in the toolbar menu`}
      checked={isActive}
      disabled={isEdited}
      onChange={(event) => void updateConfig(id, { isActive: event.currentTarget.checked })}
    />
  )

  function stopEditing() {
    flushSync(onEditEnd)
    editButton.current?.focus()
  }
  if (isEdited) {
    return (
      <IdeForm
        name={name}
        command={command}
        leading={activeSwitch}
        onSave={(name, command) => updateConfig(id, { name, command })}
        onClose={stopEditing}
      />
    )
  }
  return (
    <fieldset className={styles.row} aria-label={name} data-default={isDefault || undefined}>
      <StarButton
        filled={isDefault}
        label={isDefault ? 'Default IDE' : 'Set as default'}
        onClick={() => void setDefault(id)}
      />
      {activeSwitch}
      <span className={styles.name}>
        <IdeIcon ide={ide} />
        <span title={name}>{name}</span>
      </span>
      <code title={command}>{command}</code>
      <span className={styles.actions}>
        <IconButton ref={editButton} icon={Pencil} label="Edit" onClick={onEdit} />
        <IconButton icon={Trash2} label="Delete" danger onClick={() => void deleteConfig(id)} />
      </span>
    </fieldset>
  )
}

interface IdeFormProps {
  name: string
  command: string
  leading?: ReactNode
  onSave(name: string, command: string): Promise<void>
  onClose(): void
}

/** The row in which an editor is added or edited. It stays open when saving fails. */
function IdeForm({ leading, onSave, onClose, ...initial }: IdeFormProps) {
  const [name, setName] = useState(initial.name)
  const [command, setCommand] = useState(initial.command)
  const [wasIncomplete, setIncomplete] = useState(false)
  const isSaving = useRef(false)
  // Without the placeholder the editor would open, but with nothing in it.
  const commandFault = !command.trim() ? 'Enter a command' : !command.includes('{path}') && 'Add {path} to the command'

  async function save(event: FormEvent) {
    event.preventDefault()
    if (!name.trim() || commandFault) return setIncomplete(true)
    if (isSaving.current) return
    isSaving.current = true
    try {
      await onSave(name.trim(), command.trim())
      onClose()
    } finally {
      isSaving.current = false
    }
  }
  return (
    <form className={styles.row} onSubmit={save} onKeyDown={({ key }) => key === 'Escape' && onClose()}>
      <span className={styles.leading}>{leading}</span>
      <TextInput
        autoFocus
        aria-label="Name"
        placeholder="IDE Name"
        value={name}
        error={wasIncomplete && !name.trim() && 'Enter a name'}
        onChange={(event) => setName(event.currentTarget.value)}
      />
      <TextInput
        aria-label="Command"
        placeholder="command {path}"
        className={form.mono}
        spellCheck={false}
        value={command}
        error={wasIncomplete && commandFault}
        onChange={(event) => setCommand(event.currentTarget.value)}
      />
      <span className={styles.actions}>
        <IconButton type="submit" icon={Check} label="Save" />
        <IconButton icon={X} label="Cancel" onClick={onClose} />
      </span>
    </form>
  )
}
