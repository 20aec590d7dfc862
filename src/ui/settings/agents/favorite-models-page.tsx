/*
 * Lists the known models by group and lets the user star them. The settings store supplies the
 * settings, from which the options and the current favorites are derived. A press on a star works
 * out the new list, puts it into the store at once, then saves it, and puts the old value back if
 * saving fails. The rows hold no state and only report the press.
 */
import { type ModelOption, sortModels } from '@shared/models'
import { SettingsCard, SettingsPane } from '../form/settings-layout'
import { StarButton } from '../form/star-button'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'
import { useModelOptions } from '../use-model-options'
import styles from './agents.module.css'

export function FavoriteModelsPage() {
  const settings = useGlobalSettingsStore(({ global }) => global)
  const { modelOptions, favoriteModels } = useModelOptions(settings)

  // Removes the value if it is a favorite, otherwise appends it, so that the order of starring is
  // kept. With favorites a and b, pressing b stores `["a"]` and pressing c stores `["a","b","c"]`.
  // The setting is a JSON string, not an array.
  async function toggle(value: string) {
    // Until the settings have loaded there is nothing to change or to restore, so a press does
    // nothing.
    if (!settings) return
    const others = favoriteModels.filter((favorite) => favorite !== value)
    const changes = { favoriteModels: JSON.stringify(favoriteModels.includes(value) ? others : [...others, value]) }
    // Merged at once, so that a second star pressed before the answer does not drop the first.
    const { mergeGlobalSettings } = useGlobalSettingsStore.getState()
    mergeGlobalSettings(changes)
    try {
      await saveSettings(changes)
    } catch (error) {
      // Puts back the raw string as it was when the pressed star was rendered, so the page stops
      // showing a favorite that was not saved.
      mergeGlobalSettings({ favoriteModels: settings.favoriteModels })
      throw error
    }
  }
  // The Set keeps groups in the order of their first appearance: options of groups X, Y, X give
  // the sections X, Y. Within a section the order is that of `sortModels`.
  return (
    <SettingsPane
      title="Favorite Models"
      description="Star models to pin them at the top of model dropdowns across the app. Favorites appear as a shortcut group — they also remain in their provider group."
    >
      {[...new Set(modelOptions.map(({ group }) => group))].map((group) => (
        <section key={group} className={styles.group}>
          <h2>{group}</h2>
          <SettingsCard>
            {sortModels(modelOptions.filter((option) => option.group === group)).map((option) => (
              <FavoriteModelRow
                key={option.value}
                option={option}
                isFavorite={favoriteModels.includes(option.value)}
                onToggle={() => void toggle(option.value)}
              />
            ))}
          </SettingsCard>
        </section>
      ))}
    </SettingsPane>
  )
}

interface FavoriteModelRowProps {
  option: ModelOption
  isFavorite: boolean
  onToggle(): void
}

/**
 * `data-favorite` is left out entirely when false, because React would otherwise render it as the
 * text "false" and a selector for the bare attribute would match.
 */
function FavoriteModelRow({ option: { label, description }, isFavorite, onToggle }: FavoriteModelRowProps) {
  return (
    <fieldset className={styles.model} aria-label={label} data-favorite={isFavorite || undefined}>
      <StarButton
        filled={isFavorite}
        label={isFavorite ? 'Remove from favorites' : 'Add to favorites'}
        onClick={onToggle}
      />
      <span>{label}</span>
      {description && <small title={description}>{description}</small>}
    </fieldset>
  )
}
