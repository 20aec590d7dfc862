/*
 * Renders the controls above the usage report: refresh, search and period. Refresh and search
 * write to the usage store, while the period is saved in the global settings and read through
 * useDateRange. The date fields alone keep local state, a draft that stays apart from the saved
 * date until it is accepted.
 */
import { Button, CloseButton, SegmentedControl, TextInput } from '@mantine/core'
import { useForceUpdate, useInterval } from '@mantine/hooks'
import { formatTimeAgo } from '@shared/format-timestamp'
import { useSettingsStore } from '@ui/project'
import { tellFailure } from '@ui/shell'
import { RefreshCw, Search } from 'lucide-react'
import { useRef, useState } from 'react'
import { type DateRange, presetDateRange, useDateRange } from './date-range'
import styles from './usage-header.module.css'
import { setSearchQuery, triggerRefresh, useUsageStore } from './usage-store'

const PRESETS = ['1d', '7d', '30d', { value: 'custom', label: 'Custom' }]
const TIME_AGO_REFRESH_MS = 30_000

export function UsageHeader() {
  const { preset, dateMin, dateMax } = useDateRange()
  return (
    <div className={styles.header} data-custom={preset === 'custom' || undefined}>
      <RefreshButton />
      <SearchBox />
      <SegmentedControl
        aria-label="Period"
        size="xs"
        withItemsBorders={false}
        data={PRESETS}
        value={preset}
        onChange={(chosen) => saveRange(chosen, presetDateRange(chosen))}
      />
      {preset === 'custom' && (
        <>
          <DateInput
            label="From"
            value={dateMin}
            max={dateMax}
            onChange={(date) => saveRange('custom', { dateMin: date, dateMax })}
          />
          to
          <DateInput
            label="To"
            value={dateMax}
            min={dateMin}
            onChange={(date) => saveRange('custom', { dateMin, dateMax: date })}
          />
        </>
      )}
    </div>
  )
}

function RefreshButton() {
  const loading = useUsageStore((state) => state.loading)
  const lastRefreshAt = useUsageStore((state) => state.lastRefreshAt)
  // The "time ago" text depends on the clock and not on any state, so it would stand still without
  // this regular render.
  useInterval(useForceUpdate(), TIME_AGO_REFRESH_MS, { autoInvoke: true })
  return (
    <Button
      variant="subtle"
      color="gray"
      className={styles.refresh}
      title="Refresh"
      aria-label="Refresh"
      aria-busy={loading}
      onClick={triggerRefresh}
    >
      <RefreshCw size={14} />
      {lastRefreshAt && <time dateTime={lastRefreshAt}>{formatTimeAgo(lastRefreshAt, Date.now())}</time>}
    </Button>
  )
}

function SearchBox() {
  // Typing, the clear button and Escape all go through setSearchQuery, which also drops the
  // table's sort order.
  const searchQuery = useUsageStore((state) => state.searchQuery)
  return (
    <TextInput
      className={styles.search}
      aria-label="Search usage"
      placeholder="Search issues, models..."
      leftSection={<Search size={14} />}
      rightSection={
        searchQuery && <CloseButton size="xs" aria-label="Clear search" onClick={() => setSearchQuery('')} />
      }
      value={searchQuery}
      onChange={({ target }) => setSearchQuery(target.value)}
      onKeyDown={({ key }) => key === 'Escape' && setSearchQuery('')}
    />
  )
}

interface DateInputProps {
  label: string
  value: string
  min?: string
  max?: string
  onChange(date: string): void
}

/**
 * Saves a typed date when the field is left or Enter is pressed, since most dates on the way to it are valid too. One that
 * is picked in the calendar is saved at once.
 */
function DateInput({ label, value, min = '2000-01-01', max = '9999-12-31', onChange }: DateInputProps) {
  // Undefined means that nothing is being edited and the saved date is shown.
  const [draft, setDraft] = useState<string>()
  // A ref is enough, because the flag is read only in event handlers and must not cause a render.
  const isTyping = useRef(false)
  const save = ({ value: date, validity }: HTMLInputElement) => {
    // A date outside min and max fails the validity check, and an unchanged one is not saved
    // again.
    if (date !== value && validity.valid) onChange(date)
  }
  // While its year is being typed, a date begins with zeros.
  const isOutside = draft !== undefined && draft > '1000' && (draft < min || draft > max)
  // The check above compares text, which puts four-digit-year dates in order of time. With a min
  // of 2024-03-01, the draft 2024-02-28 is marked, but 0202-02-28 is not, as its year is still
  // incomplete.
  return (
    <TextInput
      type="date"
      className={styles.date}
      aria-label={label}
      min={min}
      max={max}
      error={isOutside}
      value={draft ?? value}
      onChange={({ target }) => {
        // The draft is kept in any case, so the field shows what was entered even when it is not
        // saved yet.
        setDraft(target.value)
        if (!isTyping.current) save(target)
      }}
      onPointerDown={() => (isTyping.current = false)}
      onKeyDown={({ key, currentTarget }) => {
        // The key press comes before the change it causes, so the change handler already sees the
        // flag. Pressing the pointer clears it, and a date picked after that is saved at once.
        isTyping.current = true
        // The browser says which dates it would accept.
        if (key === 'Enter' && currentTarget.reportValidity()) save(currentTarget)
      }}
      onBlur={({ target }) => {
        // Saving comes first, then the draft goes. A date that was refused thus gives way to the
        // saved one.
        if (draft !== undefined) save(target)
        setDraft(undefined)
      }}
    />
  )
}

/**
 * The preset and both dates go into one update, so that they change together. A failure is
 * reported to the user.
 */
function saveRange(usageDatePreset: string, { dateMin, dateMax }: DateRange): void {
  const changes = { usageDatePreset, usageDateMin: dateMin, usageDateMax: dateMax }
  useSettingsStore.getState().updateGlobalSettings(changes).catch(tellFailure('The period could not be changed'))
}
