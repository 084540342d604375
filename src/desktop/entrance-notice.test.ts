import { expect, test } from 'vitest'
import { supportedLocales } from '../locales/supported-locales'
import { entranceNotice } from './entrance-notice'

test('who may not enter yet reads why in the language of the browser', () => {
  expect(entranceNotice('usedLink', 'de-AT,de;q=0.9,en;q=0.8')).toContain(
    'Dieser Link wurde schon benutzt. Starten Sie Korrindal',
  )
  expect(entranceNotice('noLink', 'ar')).toContain('dir="rtl"')
  expect(entranceNotice('oldLink')).toContain('This link is no longer valid. Start Korrindal')
})

test.each(supportedLocales)('a locked key store leads back in $englishName', ({ code }) => {
  const page = entranceNotice('lockedStore', code)
  expect(page).toContain(`lang="${code}"`)
  expect(page).toMatch(/<a href="\/">[^<]+<\/a>/)
})
