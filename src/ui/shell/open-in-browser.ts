import { tellFailure } from './errors/tell-failure'

/** Opens a web page in the user's browser. Tells them when that fails, for example because no browser is installed. */
export function openInBrowser(url: string): void {
  WindowBridge.openExternal(url).catch(tellFailure('The page could not be opened'))
}
