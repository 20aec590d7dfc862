import { onTestFinished, vi } from 'vitest'
import type { PublicHosts } from '../../src/main/integrations/public-hosts'

/** Puts servers of this machine in the place of public ones until the test ends. */
export function replacePublicHosts(hosts: Partial<PublicHosts>): void {
  vi.stubEnv('IVRA_PUBLIC_HOSTS', JSON.stringify(hosts))
  onTestFinished(() => void vi.unstubAllEnvs())
}
