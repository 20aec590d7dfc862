/**
 * A colour token's value in the current scheme, as `rgb()` or `rgba()`, for code that cannot use CSS variables: charts,
 * terminals, diagrams. Read it again when Mantine's `useComputedColorScheme` changes.
 */
export function readColorToken(token: `--ivra-${string}`): string {
  // The variable itself holds an unresolved light-dark(); only a property that uses it is resolved.
  const probe = document.createElement('span')
  probe.style.color = `var(${token})`
  document.documentElement.append(probe)
  const { color } = getComputedStyle(probe)
  probe.remove()
  return color
}
