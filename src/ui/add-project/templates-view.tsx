import { Text, UnstyledButton } from '@mantine/core'
import type { ProjectTemplate } from '@shared/schema/havrindel/v1/template_pb'
import styles from './add-project.module.css'
import { type Destination, DestinationField } from './destination'
import { FormCard } from './form-card'

interface Props {
  templates: ProjectTemplate[]
  selected?: ProjectTemplate
  onSelect: (template: ProjectTemplate) => void
  destination: Destination
  onContinue: (template: ProjectTemplate) => void
  onBack: () => void
}

export function TemplatesView({ templates, selected, onSelect, destination, onContinue, onBack }: Props) {
  return (
    <FormCard
      title="Start from a template"
      onBack={onBack}
      action={
        selected && { label: 'Continue', disabled: destination.directory === '', run: () => onContinue(selected) }
      }
    >
      {templates.length === 0 && <Text c="dimmed">No templates available.</Text>}
      <div className={styles.templates}>
        {templates.map((template) => (
          <UnstyledButton
            key={template.id}
            className={styles.template}
            aria-pressed={template.id === selected?.id}
            onClick={() => onSelect(template)}
          >
            <Text fw={600}>{template.name}</Text>
            <Text size="xs" c="dimmed">
              {template.description}
            </Text>
          </UnstyledButton>
        ))}
      </div>
      {selected && <DestinationField destination={destination} />}
    </FormCard>
  )
}
