const OAUTH_ERRORS = new Map([
  ['access_denied', 'The sign-in was declined in the browser.'],
  ['expired_token', 'The code expired before it was entered.'],
  ['device_flow_disabled', 'The device flow is not enabled for this OAuth application.'],
])

/** The usual OAuth error codes as sentences; any other message stays as it is. */
export const explainSignInError = (message: string) => OAUTH_ERRORS.get(message) ?? message

/** Not for a 401 inside an address, such as the port 54012. */
export const explainTestFailure = (message: string) =>
  /\b401\b/.test(message) ? 'Connection failed. Check your credentials and try again.' : message
