import { afterAll, expect, test } from 'vitest'
import { i18n } from './i18n'
import { numberText, timeText } from './written'

afterAll(() => i18n.changeLanguage('en-US'))

const at = new Date(2026, 2, 5, 18, 4, 9).getTime()

test.each([
  ['en-US', 'Mar 5, 2026', '06:04 PM', '12,345'],
  ['de-DE', '05.03.2026', '18:04', '12.345'],
  ['zh-CN', '2026年3月5日', '18:04', '12,345'],
  ['ar-SA', '05‏/03‏/2026', '06:04 م', '12,345'],
])('%s has its own way, and the calendar and digits of all', async (language, day, time, number) => {
  await i18n.changeLanguage(language)
  expect(timeText(at, 'day')).toBe(day)
  expect(timeText(at, 'time').replace(/\s/g, ' ')).toBe(time)
  expect(timeText(at, 'clock')).toBe('18:04:09')
  expect(numberText(12_345)).toBe(number)
  expect(timeText('never', 'moment')).toBe('')
})
