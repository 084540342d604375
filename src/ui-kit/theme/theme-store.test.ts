// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Read at each call of the faked `matchMedia`, so a test can change the system's scheme while a
 * store is alive.
 */
let systemIsDark = false

/**
 * The store reads the storage when its module loads. So the modules are reset and the record is
 * written first, and only then is the module imported.
 */
async function freshStore(stored?: object) {
  vi.resetModules()
  localStorage.clear()
  if (stored) localStorage.setItem('store:setting:theme', JSON.stringify({ state: stored, version: 0 }))
  return (await import('./theme-store')).useThemeStore
}

// jsdom has no `matchMedia` of its own.
beforeEach(() => {
  systemIsDark = false
  window.matchMedia = (() => ({ matches: systemIsDark })) as unknown as typeof matchMedia
})

// Columns: the case, the stored state, the expected preference and the expected theme. The light
// choice has an outdated `currentTheme` on purpose: the preference has to win.
test.each([
  ['nothing', undefined, 'system', 'dark'],
  ['a record from before preferences', { currentTheme: 'dark' }, 'dark', 'dark'],
  ['a light choice', { preference: 'light', currentTheme: 'dark' }, 'light', 'light'],
  ['an unknown choice', { preference: 'sepia', currentTheme: 'light' }, 'system', 'dark'],
])('%s stored', async (_, stored, preference, currentTheme) => {
  // Has to come before the import, which already asks for the system's scheme.
  systemIsDark = true
  expect((await freshStore(stored)).getState()).toMatchObject({ preference, currentTheme })
})

test('only the preference "system" follows the system', async () => {
  const store = await freshStore()
  systemIsDark = true
  store.getState().syncSystemTheme()
  expect(store.getState().currentTheme).toBe('dark')

  // Toggling from dark sets the preference "light", so the next sync must change nothing although
  // the system is still dark.
  store.getState().toggleTheme()
  store.getState().syncSystemTheme()
  expect(store.getState()).toMatchObject({ preference: 'light', currentTheme: 'light' })
  expect(JSON.parse(localStorage.getItem('store:setting:theme')!).state).toEqual({
    preference: 'light',
    currentTheme: 'light',
  })
})

test('a full storage still lets the theme change', async () => {
  const store = await freshStore()
  // Patched on the prototype, since `localStorage` inherits `setItem` from there.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  store.getState().setTheme('dark')
  expect(store.getState().currentTheme).toBe('dark')
  vi.restoreAllMocks()
})
