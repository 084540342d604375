import { isRecord } from '../../base/record'
import { numberOr } from './fit-number'

const mostNumbers = 1000
/** As many are counted up as people would. */
const mostCounted = 50
const dayMs = 86_400_000

/** Values like the given one, for lists that want each only once. Not all of them are what the schema allows. */
export function* variantsOf(value: unknown, schema: unknown): Generator<unknown> {
  const { enum: choices, multipleOf, properties, items } = isRecord(schema) ? schema : {}
  if (Array.isArray(choices)) yield* choices
  else if (typeof value === 'boolean') yield !value
  else if (typeof value === 'number') {
    const step = numberOr(multipleOf, 0) || 1
    for (const sign of [1, -1]) {
      for (let number = 1; number <= mostNumbers; number++) yield value + sign * number * step
    }
  } else if (typeof value === 'string') {
    for (let number = 1; number <= mostCounted; number++) yield nextText(value, number)
    for (let number = 1; number <= mostNumbers; number++) yield* textsWith(value, number)
  } else if (Array.isArray(value)) {
    const [first, ...rest] = value
    for (const other of variantsOf(first, items)) yield [other, ...rest]
  } else if (isRecord(value)) {
    for (const [name, member] of Object.entries(value)) {
      const described = isRecord(properties) ? properties[name] : undefined
      for (const other of variantsOf(member, described)) yield { ...value, [name]: other }
    }
  }
}

/** The text that somebody would write after this one, and so on. */
function nextText(text: string, number: number): string {
  const [date = ''] = /^\d{4}-\d\d-\d\d(?!\d)/.exec(text) ?? []
  const day = Date.parse(date)
  if (!Number.isNaN(day)) {
    return new Date(day + number * dayMs).toISOString().slice(0, 10) + text.slice(date.length)
  }
  if (/-[\da-f]{12}$/i.test(text)) {
    return text.replace(/.{8}$/, (end) => padded((Number.parseInt(end, 16) + number).toString(16), 8))
  }
  if (/\d$/.test(text)) return text.replace(/\d{1,15}$/, (end) => padded(Number(end) + number, end.length))
  if (text.includes('@')) return text.replace(/^[^@]*/, (name) => name + (number + 1))
  const between = text.includes('://') ? '/' : /\s/.test(text) ? ' ' : ''
  return text + between + (number + 1)
}

/** The text with a number wherever there may be room for one: formats need their beginning or their end. */
function* textsWith(text: string, number: number): Generator<string> {
  yield text + number
  yield text.replace(/^\w*/, (word) => word + number)
  const short = number.toString(36)
  const place = new RegExp(`\\w{${short.length}}(?=\\W*\\w?$)`)
  yield text.replace(place, short)
}

const padded = (number: number | string, length: number): string => String(number).padStart(length, '0')
