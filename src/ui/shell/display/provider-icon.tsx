import { createLucideIcon, GitBranch } from 'lucide-react'

// The icon set has no logos; these are drawn in its style.
const GitHub = createLucideIcon('github', [
  [
    'path',
    {
      key: 'body',
      d: 'M15 22v-4a4.8 4.8 0 0 0-1-3.5c3 0 6-2 6-5.5.08-1.25-.27-2.48-1-3.5.28-1.15.28-2.35 0-3.5 0 0-1 0-3 1.5-2.64-.5-5.36-.5-8 0C6 2 5 2 5 2c-.3 1.15-.3 2.35 0 3.5A5.4 5.4 0 0 0 4 9c0 3.5 3 5.5 6 5.5-.39.49-.68 1.05-.85 1.65S8.93 17.38 9 18v4M9 18c-4.51 2-5-2-7-2',
    },
  ],
])
const GitLab = createLucideIcon('gitlab', [['path', { key: 'head', d: 'M12 21 2 13.5 5.5 3 8 10h8l2.5-7L22 13.5Z' }]])

/** The logo of a source-control host, or a branch for one without a logo. */
export function ProviderIcon({ provider, size }: { provider: string; size: number }) {
  const Icon = { github: GitHub, gitlab: GitLab }[provider] ?? GitBranch
  return <Icon size={size} aria-hidden />
}
