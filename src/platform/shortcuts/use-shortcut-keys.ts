import { useAppSettingsStore } from '../settings/settings-store'
import { effectiveShortcuts } from './catalogue'
import { formatShortcut } from './combo'

/** The keys of an action as the user reads them; empty when it has none. */
export function useShortcutKeys(action: string): string {
  const overrides = useAppSettingsStore((state) => state.settings.shortcuts)
  return formatShortcut(effectiveShortcuts(overrides)[action] ?? '')
}

/** The tooltip of a button that does what an action's keys do. */
export function useShortcutTitle(action: string, label: string): string {
  const keys = useShortcutKeys(action)
  return keys ? `${label} (${keys})` : label
}
