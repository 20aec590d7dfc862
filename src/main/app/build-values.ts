/// <reference types="vite/client" />
import { join } from 'node:path'

// The build replaces these; a run straight from the sources has none.
const version: string = import.meta.env.IVRA_VERSION ?? '0.0.0'

export const APP_NAME = 'Ivra'
export const isPackaged: boolean = import.meta.env.IVRA_PACKAGED === true
export const commitHash: string = import.meta.env.IVRA_COMMIT ?? ''
export const buildNumber: string = import.meta.env.IVRA_BUILD_NUMBER ?? ''
export const updateBaseUrl: string = import.meta.env.VITE_UPDATE_BASE_URL ?? ''
/** Windows packages carry a version of four parts, and the update check compares that one. */
export const appVersion = process.platform === 'win32' ? `${version}.40000` : version

/** The folder of the built main process; the pages lie inside it, the shipped data two levels above. */
export const scriptDir = import.meta.dirname
export const pagesDir = join(scriptDir, 'renderer', 'main_window')
export const resourcesPath = join(scriptDir, '..', '..', 'resources')
