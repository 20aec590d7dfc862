export { type RepoSettings, useSettingsStore } from './settings-store'
