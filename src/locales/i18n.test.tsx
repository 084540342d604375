// @vitest-environment jsdom
import { act, render, screen } from '@testing-library/react'
import { useTranslation } from 'react-i18next'
import { expect, test, vi } from 'vitest'
import { i18n, localeBackend } from './i18n'
import { supportedLocales } from './supported-locales'

test('a text takes its values literally and keeps a placeholder without a value', () => {
  // The usual HTML escaping is replaced by inItsOrder, so the markup and the ampersand come out
  // unchanged.
  expect(i18n.t('common.tree.moreActionsFor', { name: '<b>Tom & Co</b>' })).toBe(
    'More actions for <b>Tom & Co</b>',
  )
  expect(i18n.t('common.tree.moreActionsFor')).toBe('More actions for {{name}}')
  expect(i18n.t('no.such.key')).toBe('no.such.key')
  expect(i18n.t('no.such.key', { defaultValue: 'Reload' })).toBe('Reload')
})

test('a path keeps its order among Arabic words', async () => {
  await i18n.changeLanguage('ar-SA')
  // "/pets" begins with a sign and is wrapped in left-to-right marks; "pets" has letters at both
  // ends and needs none.
  expect(i18n.t('mockServer.showRoutesAria', { url: '/pets' })).toContain('\u200e/pets\u200e')
  expect(i18n.t('mockServer.showRoutesAria', { url: 'pets' })).not.toContain('\u200e')
  // The tests share one i18n, so the language is set back. In English even a value with signs at
  // both ends gets no marks.
  await i18n.changeLanguage('en-US')
  expect(i18n.t('mockServer.showRoutesAria', { url: '<b>/' })).toContain(' <b>/')
})

test.each([
  [0, '0 AI conversations'],
  [1, '1 AI conversation'],
  [3, '3 AI conversations'],
])('%i conversations are counted in words', (count, text) => {
  expect(i18n.t('taskBilling.chat', { count })).toBe(text)
})

test('what a language lacks is said in English', async () => {
  const Save = () => <p>{useTranslation().t('common.save')}</p>
  render(<Save />)
  // There are no Dutch texts to load: the language still changes, and the words fall back to
  // English.
  await act(() => i18n.changeLanguage('nl-NL'))
  expect(i18n.language).toBe('nl-NL')
  expect(screen.getByText('Save')).toBeDefined()

  i18n.addResourceBundle('nl-NL', 'translation', { common: { save: 'Bewaren', cancel: '' } })
  // Choosing the same language again makes the component draw itself anew with the added texts.
  await act(() => i18n.changeLanguage('nl-NL'))
  expect(screen.getByText('Bewaren')).toBeDefined()
  // An empty text counts as missing, since returnEmptyString is off.
  expect(i18n.t('common.cancel')).toBe('Cancel')
})

test('every language that can be chosen has its own texts, and counts in its own way', async () => {
  for (const { code } of supportedLocales) {
    await i18n.changeLanguage(code)
    // Without a fallback, English can't stand in for a language whose texts failed to load.
    expect(i18n.exists('common.save', { lng: code, fallbackLng: [] }), code).toBe(true)
  }
  await i18n.changeLanguage('ru-RU')
  // Russian has one form for 21, another for 3 and a third for 5. The digits are cut out, so that
  // the words alone make the difference.
  const [one, few, many] = [21, 3, 5].map((count) => i18n.t('taskBilling.chat', { count }).replace(/\d+/, ''))
  expect(new Set([one, few, many]).size).toBe(3)
})

test.each([
  ['en-US', 'translation'],
  ['nl-NL', 'translation'],
  ['de-DE', 'other'],
])('reading %s/%s fails at once, without another try', (language, namespace) => {
  const callback = vi.fn()
  localeBackend.read(language, namespace, callback)
  // The refusal comes before anything is loaded, so the callback has been called by now without
  // waiting.
  expect(callback).toHaveBeenCalledWith(new Error(`Unsupported locale: ${language}/${namespace}`), false)
})
