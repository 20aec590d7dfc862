import { createStore } from '@ui/shell'
import { normalizeGlobalSettings } from './global-settings'
import { type GlobalSettingsState, globalSettingsState } from './global-settings-state'

/** The application's settings in the settings window. */
export const useGlobalSettingsStore = createStore<GlobalSettingsState>((set, get) =>
  globalSettingsState(normalizeGlobalSettings, set, get),
)

/** Saves the given fields. A failure that the caller does not catch is shown by the window's error dialog. */
export const saveSettings: GlobalSettingsState['updateGlobalSettings'] = (changes) =>
  useGlobalSettingsStore.getState().updateGlobalSettings(changes)
