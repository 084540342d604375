import { latinKey } from '../../base/latin-key'
import { i18n } from '../../locales/i18n'

const token =
  /^(mod|alt|shift|control|[a-z0-9]|space|enter|tab|escape|backspace|delete|f\d{1,2}|arrow(up|down|left|right)|[,./;'[\]\\`-])$/

/** What every field and every button needs: whoever gave it to an action would send a request with it, or lose a text. */
const ofFields =
  /^(shift\+)?(space|enter|tab|escape|backspace|delete|arrow(up|down|left|right))$|^mod\+(shift\+)?[acvxyz]$/

/** Whether an action may have these keys. */
export const isBindable = (combo: string): boolean =>
  combo.split('+').every((part) => token.test(part)) && !ofFields.test(combo)

const modifiers = ['meta', 'control', 'alt', 'shift']

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** The combination that a key press makes; null for a modifier pressed alone. */
export function comboFromEvent(event: KeyPress): string | null {
  const { key, metaKey, ctrlKey, altKey, shiftKey } = event
  const name = key === ' ' ? 'space' : latinKey(event)
  if (!name || modifiers.includes(name)) return null
  // On a Mac the control key moves the cursor in texts.
  const isMod = metaKey || (ctrlKey && !isMac())
  return [isMod && 'mod', ctrlKey && isMac() && 'control', altKey && 'alt', shiftKey && 'shift', name]
    .filter(Boolean)
    .join('+')
}

const arrows = { arrowup: '↑', arrowdown: '↓', arrowleft: '←', arrowright: '→' }
const macSigns: Record<string, string> = {
  ...arrows,
  mod: '⌘',
  alt: '⌥',
  shift: '⇧',
  control: '⌃',
  enter: '↵',
}

/** What stands on the keys in the user's country. */
function labels(): Record<string, string> {
  const control = i18n.t('shortcuts.keys.control')
  return { ...arrows, mod: control, control, shift: i18n.t('shortcuts.keys.shift') }
}

const isMac = () => /mac/i.test(globalThis.navigator?.platform ?? '')

/** "mod+shift+f" as people know it: ⌘⇧F, or Ctrl+Shift+F. */
export function formatShortcut(combo: string, mac = isMac()): string {
  const signs = mac ? macSigns : labels()
  return combo
    .split('+')
    .map((part) => part.trim().toLowerCase())
    .filter(Boolean)
    .map((part) => signs[part] ?? part[0]!.toUpperCase() + part.slice(1))
    .join(mac ? '' : '+')
}
