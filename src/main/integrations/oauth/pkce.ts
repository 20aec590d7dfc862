import { createHash, randomBytes } from 'node:crypto'

/** The PKCE secret, which proves at the code exchange that this application started the sign-in. */
export function generateCodeVerifier(): string {
  return randomBytes(32).toString('base64url')
}

export function computeCodeChallenge(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url')
}
