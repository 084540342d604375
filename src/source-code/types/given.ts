import { isRecord, type JsonObject, listOf } from '../../base/record'

// What answers always have is not what a request has to bring: some languages write each field of a type, and read it
// without looking whether all of them are there.

/** The names of those fields, beside all that are required: no part of the text of a schema. */
const given = Symbol('given')
type Marked = JsonObject & { [given]?: readonly string[] }

export const givenIn = (schema: JsonObject): readonly string[] => (schema as Marked)[given] ?? []

/** A part of a schema: the names that it requires only of answers. */
export const withGiven = (names: readonly string[]): JsonObject =>
  names.length > 0 ? ({ [given]: names } as JsonObject) : {}

/** The properties that a request must have. */
export const askedIn = (schema: JsonObject): unknown[] => {
  const names = givenIn(schema)
  return listOf(schema.required).filter((name) => !names.includes(String(name)))
}

/** What a request brings where an answer has this schema: no part of its text either. */
const sent = Symbol('sent')

export const sentFor = (schema: JsonObject): JsonObject =>
  ((schema as Record<symbol, unknown>)[sent] as JsonObject | undefined) ?? schema

/** Data that is written in another way than it is read. */
export const withSent = (written: JsonObject, taken: JsonObject): JsonObject =>
  ({ ...written, [sent]: taken }) as JsonObject

export const holdsGiven = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.some(holdsGiven)
    : isRecord(value) &&
      (givenIn(value).length > 0 || sentFor(value) !== value || Object.values(value).some(holdsGiven))

/** The same schema for a request; a component may have another name there. */
export function asAsked(value: unknown, renamed: (reference: string) => string): unknown {
  if (Array.isArray(value)) return value.map((one) => asAsked(one, renamed))
  if (!isRecord(value)) return value
  const taken = sentFor(value)
  if (taken !== value) return asAsked(taken, renamed)
  const asked = askedIn(value)
  const entries = Object.entries(value).flatMap(([name, one]): [string, unknown][] => {
    if (name === '$ref' && typeof one === 'string') return [[name, renamed(one)]]
    if (name !== 'required' || !Array.isArray(one)) return [[name, asAsked(one, renamed)]]
    return asked.length > 0 ? [[name, asked]] : []
  })
  return Object.fromEntries(entries)
}
