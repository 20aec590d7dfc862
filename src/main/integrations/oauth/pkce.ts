import { createHash, randomBytes } from 'node:crypto'

/** The secret that proves, when a code is exchanged, that the same application asked for it. */
export function generateCodeVerifier(): string {
  return randomBytes(32).toString('base64url')
}

export function computeCodeChallenge(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url')
}
