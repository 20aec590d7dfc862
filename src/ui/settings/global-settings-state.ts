import { fromBinary, type MessageInitShape } from '@bufbuild/protobuf'
import {
  type Settings,
  SettingsSchema,
  SettingsService,
  type UpdateSettingsRequestSchema,
} from '@shared/schema/havrindel/v1/settings_pb'
import { callsOf } from '@ui/shell'
import type { GlobalSettings } from './global-settings'

/** The part of a store that holds the application's settings. */
export interface GlobalSettingsState {
  /** Null until they are loaded or pushed. */
  global: GlobalSettings | null
  loadSettings(): Promise<void>
  /** Sends the given fields only. The main process may clamp or refuse a value, and its answer is what is kept. */
  updateGlobalSettings(changes: MessageInitShape<typeof UpdateSettingsRequestSchema>): Promise<void>
  mergeGlobalSettings(changes: Partial<GlobalSettings>): void
}

const calls = callsOf(SettingsService)

export function globalSettingsState(
  normalize: (settings: Settings) => GlobalSettings,
  set: (state: Pick<GlobalSettingsState, 'global'>) => void,
  get: () => GlobalSettingsState,
): GlobalSettingsState {
  const keep = ({ settings }: { settings?: Settings }) => {
    if (settings) set({ global: normalize(settings) })
  }
  WindowBridge.onSettingsUpdated((bytes) => get().mergeGlobalSettings(normalize(fromBinary(SettingsSchema, bytes))))

  return {
    global: null,
    loadSettings: async () => keep(await calls.getSettings({})),
    updateGlobalSettings: async (changes) => keep(await calls.updateSettings(changes)),
    mergeGlobalSettings: (changes) => set({ global: { ...get().global, ...changes } as GlobalSettings }),
  }
}
