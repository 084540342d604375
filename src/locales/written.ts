import { unitText } from '../base/unit-text'
import { i18n } from './i18n'

const styles = {
  /** In a list whose entries are hours old at most. */
  time: { hour: '2-digit', minute: '2-digit' },
  /** Where seconds tell entries apart. */
  clock: { hour: '2-digit', minute: '2-digit', second: '2-digit', hourCycle: 'h23' },
  day: { dateStyle: 'medium' },
  /** Where there is little room, and nothing is years old. */
  dayAndTime: { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' },
  moment: { dateStyle: 'medium', timeStyle: 'short' },
  toTheSecond: { dateStyle: 'medium', timeStyle: 'medium' },
} satisfies Record<string, Intl.DateTimeFormatOptions>

/** The chosen language, with the calendar and the digits that documents, answers and logs have. */
const locale = () => `${i18n.language}-u-ca-gregory-nu-latn`

/** Making one takes longer than a row of a list may. */
const formats = new Map<string, Intl.DateTimeFormat>()

/** A moment as the chosen language writes it; nothing for what is none. */
export function timeText(at: number | string, style: keyof typeof styles): string {
  const time = new Date(at)
  if (Number.isNaN(time.getTime())) return ''
  const key = `${i18n.language} ${style}`
  const format = formats.get(key) ?? new Intl.DateTimeFormat(locale(), styles[style])
  formats.set(key, format)
  return format.format(time)
}

/** "30 seconds", as the chosen language writes it. */
export const secondsText = (ms: number): string =>
  (ms / 1000).toLocaleString(locale(), { style: 'unit', unit: 'second', unitDisplay: 'long' })

/** "1.8s", as the chosen language writes it. */
export const shortSeconds = (seconds: number, digits = 0): string =>
  unitText(seconds, 'second', i18n.language, digits)

/** "5m 3s" */
export const elapsedText = (seconds: number): string =>
  [
    ...(seconds < 60 ? [] : [unitText(Math.floor(seconds / 60), 'minute', i18n.language)]),
    shortSeconds(seconds % 60),
  ].join(' ')

/** "12 minutes", or "3 hours" where minutes say nothing. */
export function roughTimeText(ms: number): string {
  const minutes = Math.ceil(ms / 60_000)
  const [amount, unit] = minutes < 100 ? [minutes, 'minute'] : [Math.round(minutes / 60), 'hour']
  return amount.toLocaleString(locale(), { style: 'unit', unit, unitDisplay: 'long' })
}

/** "52 ms" */
export const millisecondsText = (ms: number): string =>
  ms.toLocaleString(locale(), {
    style: 'unit',
    unit: 'millisecond',
    unitDisplay: 'short',
    useGrouping: false,
  })

/** A number as the chosen language writes it. */
export const numberText = (value: number): string => value.toLocaleString(locale())
