// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'

const languageKey = 'korrindal_ai_language'
const sendModeKey = 'korrindal_ai_sendmode'
// The store reads the storage once, when its module is loaded. Without the reset, the second case
// would still see the values of the first.
beforeEach(() => vi.resetModules())

test.each([
  ['xx', 'later', 'auto', 'interrupt'],
  ['de', 'queue', 'de', 'queue'],
  ['zh-TW', 'interrupt', 'zh-TW', 'interrupt'],
])('stored as %s and %s they read as %s and %s', async (language, sendMode, ...expected) => {
  localStorage.setItem(languageKey, language)
  localStorage.setItem(sendModeKey, sendMode)
  const { useAssistantPreferences } = await import('./assistant-preferences')
  const preferences = useAssistantPreferences.getState()
  expect([preferences.language, preferences.sendMode]).toEqual(expected)
  // A language that isn't offered is normalised before it is stored, so "de-DE" ends up as "auto".
  preferences.setLanguage('de-DE')
  expect(localStorage.getItem(languageKey)).toBe('auto')
})
