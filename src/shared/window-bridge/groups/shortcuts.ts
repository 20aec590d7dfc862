import type { ShortcutAction, ShortcutRules } from '../../shortcuts'
import { command, registeredSubscription } from '../member'

export const shortcutMembers = {
  /** The rules in force, at once and after each change. */
  'shortcuts.onRules': registeredSubscription<[rules: ShortcutRules]>(),
  /** The user has pressed the key for it in this window. */
  'shortcuts.run': command<[action: ShortcutAction]>(),
}
