export { type GlobalSettings, normalizeSettings } from './global-settings'
export { type GlobalSettingsState, globalSettingsState } from './global-settings-state'
export { useGlobalSettingsStore } from './global-settings-store'
