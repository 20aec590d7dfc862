/*
 * Shows the application icon from the smallest image file that is at least as large as the
 * requested size.
 */
import icon16 from './icons/icon-16.png?inline'
import icon32 from './icons/icon-32.png?inline'
import icon64 from './icons/icon-64.png?inline'
import icon96 from './icons/icon-96.png?inline'
import icon128 from './icons/icon-128.png?inline'

const sources = [
  [16, icon16],
  [32, icon32],
  [64, icon64],
  [96, icon96],
  [128, icon128],
  [256, '/icons/icon-256.png'],
  [512, '/icons/icon-512.png'],
] as const

export function AppIcon({ size = 128 }: { size?: number }) {
  // Relies on `sources` being in ascending order: size 40 gets the 64 pixel file, and anything
  // above 512 gets the 1024 one.
  const source = sources.find(([pixels]) => pixels >= size)?.[1] ?? '/icons/icon-1024.png'
  return <img src={source} width={size} height={size} alt="Ivra" draggable={false} style={{ borderRadius: 12 }} />
}
