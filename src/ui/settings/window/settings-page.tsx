/*
 * Lets the user move between settings pages in one window. The window's query supplies the
 * starting tab and the section to scroll to, while later clicks change only local state and leave
 * the query as it is. Stored settings are requested from the global store when the window mounts.
 */
import { Tabs } from '@mantine/core'
import { ErrorBoundary, IconButton, TitleBar } from '@ui/shell'
import { CircleHelp } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import { useGlobalSettingsStore } from '../global-settings-store'
import styles from './settings-page.module.css'
import { helpPromptOf, resolveSettingsTab, SETTINGS_TABS } from './settings-tabs'

/** The settings window: a list of tabs, and the page of the chosen one. */
export function SettingsPage() {
  const [query] = useSearchParams()
  // With `||` an empty `tab=` opens the general page too, which `??` would not do. The initializer
  // counts on the first render only, so a later change of the query does not switch tabs.
  const [tab, setTab] = useState(() => resolveSettingsTab(query.get('tab') || 'general'))
  useEffect(() => {
    document.title = 'Settings'
    void useGlobalSettingsStore.getState().loadSettings()
  }, [])

  // An unknown tab such as `?tab=foo` finds no page; the sidebar then has no selected tab and no
  // page is rendered.
  const Page = SETTINGS_TABS.find(({ value }) => value === tab)?.Page
  return (
    <div className={styles.window}>
      {!WindowBridge.windowControls.systemFrame && <TitleBar />}
      <Tabs
        unstyled
        orientation="vertical"
        className={styles.body}
        value={Page ? tab : null}
        onChange={(value) => value && setTab(value)}
      >
        <div className={styles.sidebar}>
          <Tabs.List aria-label="Settings">
            {SETTINGS_TABS.map(({ value, label, icon: Icon }) => (
              <Tabs.Tab key={value} value={value} className={styles.tab}>
                <Icon size={15} aria-hidden />
                {label}
              </Tabs.Tab>
            ))}
          </Tabs.List>
          <IconButton
            icon={CircleHelp}
            label="Help"
            size="md"
            onClick={() => void WindowBridge.openHelp(helpPromptOf(tab))}
          />
        </div>
        <Tabs.Panel key={tab} value={tab} className={styles.content}>
          <ErrorBoundary name="SettingsPage" fallback="inline">
            {Page && <Page scrollTo={query.get('section') ?? undefined} />}
          </ErrorBoundary>
        </Tabs.Panel>
      </Tabs>
    </div>
  )
}
