/** The pages' content security policy. Hot reload in development needs inline scripts and a socket of its own. */
export function resolveCspPolicy(isDev: boolean): string {
  return [
    "default-src 'self'",
    `script-src 'self'${isDev ? " 'unsafe-inline'" : ''}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self'",
    `connect-src 'self'${isDev ? ' ws://localhost:* http://localhost:*' : ''}`,
    "worker-src 'self' blob:",
    // Cookies ignore ports: a form sent to another port of this machine would carry the session cookie.
    "form-action 'none'",
  ].join('; ')
}

export const GRANTED_PERMISSIONS = ['clipboard-read', 'clipboard-sanitized-write']
