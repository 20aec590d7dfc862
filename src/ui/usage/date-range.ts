import { localDateText } from '@shared/local-date'
import { useSettingsStore } from '@ui/project'
import { useShallow } from 'zustand/react/shallow'

/** Local dates, both included. */
export interface DateRange {
  dateMin: string
  dateMax: string
}

const PRESET_DAYS: Record<string, number> = { '7d': 7, '30d': 30 }

/** Ends today. Any other preset than "7d" and "30d" is today alone. */
export function presetDateRange(preset: string): DateRange {
  const today = new Date()
  const first = new Date(today.getFullYear(), today.getMonth(), today.getDate() - (PRESET_DAYS[preset] ?? 1) + 1)
  return { dateMin: localDateText(first), dateMax: localDateText(today) }
}

/** Worked out at every render, so that the presets follow the current date. */
export function useDateRange(): DateRange & { preset: string } {
  const [preset, savedMin, savedMax] = useSettingsStore(
    useShallow(({ global }) => [global?.usageDatePreset || '7d', global?.usageDateMin, global?.usageDateMax] as const),
  )
  const { dateMin, dateMax } = presetDateRange(preset)
  if (preset !== 'custom') return { preset, dateMin, dateMax }
  return { preset, dateMin: savedMin || dateMin, dateMax: savedMax || dateMax }
}
