export type ShortcutCategory = 'file' | 'tabs' | 'request' | 'view'

export interface ShortcutAction {
  id: string
  category: ShortcutCategory
  /** Lower-case tokens joined by "+", modifiers first. "mod" is ⌘ on macOS and Ctrl elsewhere. */
  defaultCombo: string
  labelKey: string
}

const action = (id: string, category: ShortcutCategory, defaultCombo: string): ShortcutAction => ({
  id,
  category,
  defaultCombo,
  labelKey: `shortcuts.actions.${id}`,
})

/** In the order of the settings list and of matching. */
export const shortcutActions = [
  action('file.newRequest', 'file', 'mod+n'),
  action('file.open', 'file', 'mod+o'),
  action('file.openFromUrl', 'file', 'mod+l'),
  action('file.save', 'file', 'mod+s'),
  action('tab.close', 'tabs', 'mod+w'),
  action('tab.next', 'tabs', 'mod+alt+arrowright'),
  action('tab.prev', 'tabs', 'mod+alt+arrowleft'),
  action('request.send', 'request', 'mod+enter'),
  action('view.locate', 'view', 'mod+shift+f'),
  action('view.togglePanel', 'view', 'mod+j'),
  action('view.settings', 'view', 'mod+,'),
]

export const shortcutCategories: ShortcutCategory[] = ['file', 'tabs', 'request', 'view']

export const shortcutActionIds: ReadonlySet<string> = new Set(shortcutActions.map(({ id }) => id))

/** Action id to combo text; an empty text means that the user removed the binding. */
export type ShortcutMap = Record<string, string>

export function effectiveShortcuts(overrides: ShortcutMap = {}): ShortcutMap {
  return Object.fromEntries(
    shortcutActions.map(({ id, defaultCombo }) => {
      const own: unknown = overrides[id]
      return [id, typeof own === 'string' ? own.trim() : defaultCombo]
    }),
  )
}

/** The other actions bound to the same keys. */
export function findShortcutConflicts(shortcuts: ShortcutMap, combo: string, own: string): string[] {
  const wanted = combo.trim()
  if (!wanted) return []
  return Object.keys(shortcuts).filter((id) => id !== own && shortcuts[id]!.trim() === wanted)
}
