/*
 * Joins Mantine inputs to `SettingsRow`, which supplies the texts and the id that ties a label to
 * its control. `value` is the stored setting and `onSave` receives a new one. Switches and selects
 * save at once, whereas numbers and sliders go through a draft that shows the user's input before
 * it is stored.
 */
import { type ComboboxData, NumberInput, Select, Slider, Switch } from '@mantine/core'
import { type Save, useDelayedSave, useLiveDraft } from './drafts'
import styles from './form.module.css'
import { type RowTexts, SettingsRow } from './settings-layout'

interface SettingProps<Value> extends RowTexts {
  value: Value
  onSave: Save<Value>
}

export const SELECT_WIDTH = 220
/**
 * Each move restarts this wait, so a drag from 10 to 40 without such a pause saves 40 alone.
 */
const SLIDER_SAVE_DELAY_MS = 300

export function SwitchRow({ value, onSave, ...texts }: SettingProps<boolean>) {
  return (
    <SettingsRow {...texts}>
      {(id) => <Switch id={id} checked={value} onChange={(event) => void onSave(event.currentTarget.checked)} />}
    </SettingsRow>
  )
}

/**
 * Options need non-empty values, because an empty or null choice is not passed to `onSave`.
 */
export function SelectRow({ value, onSave, options, ...texts }: SettingProps<string> & { options: ComboboxData }) {
  return (
    <SettingsRow {...texts}>
      {(id) => (
        <Select
          id={id}
          w={SELECT_WIDTH}
          data={options}
          value={value}
          allowDeselect={false}
          onChange={(choice) => choice && void onSave(choice)}
        />
      )}
    </SettingsRow>
  )
}

interface NumberRowProps extends SettingProps<number> {
  min: number
  max: number
  suffix?: string
}

/** A whole number, saved as soon as it lies within its limits. */
export function NumberRow({ value, onSave, min, max, suffix, ...texts }: NumberRowProps) {
  // The pattern rejects an empty text, which `Number` would read as 0. With limits 1024 to 65535
  // and 8080 stored, typing "9999" saves 9999; one more 9 makes it invalid, and 8080 is saved
  // again.
  const draft = useLiveDraft(
    String(value),
    (text) => onSave(Number(text)),
    (text) => /^\d+$/.test(text) && Number(text) >= min && Number(text) <= max,
  )
  // A number that is still too small may only be unfinished.
  const isRefused = draft.wasRefused || Number(draft.text) > max
  // With the same limits, "70000" shows the error at once, but "80" only when the field is left
  // and its text goes back to the stored value.
  const error = isRefused ? `Enter a number from ${min} to ${max}. The setting was not changed.` : undefined
  return (
    <SettingsRow {...texts} error={error}>
      {(id) => (
        <NumberInput
          id={id}
          w={128}
          value={draft.text}
          min={min}
          max={max}
          suffix={suffix}
          // Either would replace a number outside the limits by the nearest one, and save that.
          clampBehavior="none"
          trimLeadingZeroesOnBlur={false}
          allowDecimal={false}
          allowNegative={false}
          error={isRefused}
          onChange={(typed) => String(typed) !== draft.text && draft.change(String(typed))}
          onBlur={draft.finish}
          onKeyDown={({ key }) => key === 'Enter' && draft.finish()}
        />
      )}
    </SettingsRow>
  )
}

interface SliderRowProps extends SettingProps<number> {
  min: number
  max: number
  unit: string
  marks: { value: number; label: string }[]
  /** The last move is saved even when the page is left right after it. */
  outlivesPage?: boolean
}

export function SliderRow({ value, onSave, min, max, unit, marks, outlivesPage, ...texts }: SliderRowProps) {
  // `shown` is the latest move until its save settles, then `value` again, so a failed save lets
  // the slider return to the stored number. Without `outlivesPage`, leaving the page during the
  // delay drops the move.
  const [shown, move] = useDelayedSave(value, onSave, SLIDER_SAVE_DELAY_MS, outlivesPage)
  return (
    <SettingsRow {...texts} stacked>
      <div className={styles.slider}>
        <Slider
          size="sm"
          thumbSize={14}
          thumbLabel={texts.label}
          label={null}
          min={min}
          max={max}
          marks={marks}
          value={shown}
          onChange={move}
        />
        <span className="tabular">{`${shown}${unit}`}</span>
      </div>
    </SettingsRow>
  )
}
