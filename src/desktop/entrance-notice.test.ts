/*
 * Matches pieces of the HTML string that entranceNotice returns, so neither a server nor a browser
 * has to run.
 */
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

test('a server between us and the browser is told of, without a link that would lead nowhere', () => {
  // The pattern allows no further tag up to the end of the page, so it holds only while the notice
  // leaves its paragraph unclosed.
  expect(entranceNotice('otherName')).toMatch(/own\. Open it in a browser on its machine[^<]*$/)
})

test.each(supportedLocales)('a key that is not there leads back in $englishName', ({ code }) => {
  for (const reason of ['lockedStore', 'damagedKey'] as const) {
    const page = entranceNotice(reason, code)
    expect(page).toContain(`lang="${code}"`)
    // Fails too where a translation lacks either marker of the link.
    expect(page).toMatch(/<a href="\/">[^<]+<\/a>/)
  }
})
