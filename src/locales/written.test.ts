import { afterAll, expect, test } from 'vitest'
import { i18n } from './i18n'
import { elapsedText, millisecondsText, numberText, shortSeconds, timeText } from './written'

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

test.each([
  ['en-US', '1.8s', '2m 5s', '1234 ms'],
  ['de-DE', '1,8 Sek.', '2 Min. 5 Sek.', '1234 ms'],
  ['ru-RU', '1,8 с', '2 мин 5 с', '1234 мс'],
])('%s writes durations in its own way', async (language, seconds, elapsed, milliseconds) => {
  await i18n.changeLanguage(language)
  const spoken = [shortSeconds(1.8, 1), elapsedText(125), millisecondsText(1234)]
  expect(spoken.map((text) => text.replace(/\s/g, ' '))).toEqual([seconds, elapsed, milliseconds])
})
