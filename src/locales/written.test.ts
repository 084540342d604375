/*
 * Checks dates, numbers and durations against the exact text each language writes. Every case
 * switches the language of the shared `i18n` before it formats anything, and the last hook puts
 * English back.
 */
import { afterAll, expect, test } from 'vitest'
import { i18n } from './i18n'
import { elapsedText, millisecondsText, numberText, roughTimeText, shortSeconds, timeText } from './written'

afterAll(() => i18n.changeLanguage('en-US'))

/**
 * Months count from zero, so 2 is March. The parts are local time, so the expected hours hold in
 * any time zone.
 */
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
  ['en-US', '1.8s', '2m 5s', '1234 ms', '1 minute, 99 minutes, 7 hours'],
  ['de-DE', '1,8 Sek.', '2 Min. 5 Sek.', '1234 ms', '1 Minute, 99 Minuten, 7 Stunden'],
  ['ru-RU', '1,8 с', '2 мин 5 с', '1234 мс', '1 минута, 99 минут, 7 часов'],
])('%s writes durations in its own way', async (language, seconds, elapsed, milliseconds, rough) => {
  await i18n.changeLanguage(language)
  // Minutes round up, so 0.2 becomes 1; 99 is the last amount below the limit of 100, and 430 / 60
  // = 7.17 rounds to 7 hours.
  const about = [0.2, 99, 430].map((minutes) => roughTimeText(minutes * 60_000)).join(', ')
  const spoken = [shortSeconds(1.8, 1), elapsedText(125), millisecondsText(1234), about]
  expect(spoken.map((text) => text.replace(/\s/g, ' '))).toEqual([seconds, elapsed, milliseconds, rough])
})
