import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'

// What answers always have is not what a request has to bring: some languages write each field of a type, and read it
// without looking whether all of them are there.

/** The names of those fields, beside all that are required: no part of the text of a schema. */
const given = Symbol('given')
type Marked = JsonObject & { [given]?: readonly string[] }

export const givenIn = (schema: JsonObject): readonly string[] => (schema as Marked)[given] ?? []

/** A part of a schema: the names that it requires only of answers. */
export const withGiven = (names: readonly string[]): JsonObject => ({ [given]: names }) as JsonObject

/** A thing of the model has all fields, also those that nothing has to be sent for. */
export function allWritten(
  schema: JsonObject,
  isWritten = (field: JsonObject) => field.writeOnly !== true,
): JsonObject {
  const asked = listOf(schema.required)
  const names = Object.entries(recordOf(schema.properties)).flatMap(([name, one]) =>
    isWritten(recordOf(one)) ? [name] : [],
  )
  const more = names.filter((name) => !asked.includes(name))
  const required = [...asked, ...more]
  return { ...schema, ...(required.length > 0 && { required }), ...withGiven(more) }
}

/** The groups of constraints that require a field, by its name: handlers have requests checked for some of them. */
const groups = Symbol('groups')
type Groups = Readonly<Record<string, readonly string[]>>

export const groupsIn = (schema: JsonObject): Groups => (schema as { [groups]?: Groups })[groups] ?? {}

export const withGroups = (all: Groups): JsonObject =>
  Object.keys(all).length > 0 ? ({ [groups]: all } as JsonObject) : {}

/** What a request is checked for; undefined stands for all. */
type Checked = readonly string[] | undefined
const isChecked = (all: readonly string[] | undefined, checked: Checked) =>
  !all || !checked || all.some((one) => checked.includes(one))

/** The properties that a request must have. */
export const askedIn = (schema: JsonObject, checked?: Checked): unknown[] => {
  const [names, all] = [givenIn(schema), groupsIn(schema)]
  return listOf(schema.required)
    .map(String)
    .filter((name) => !names.includes(name) && isChecked(all[name], checked))
}

/** What a request brings where an answer has this schema: no part of its text either. */
const sent = Symbol('sent')

export const sentFor = (schema: JsonObject): JsonObject =>
  ((schema as Record<symbol, unknown>)[sent] as JsonObject | undefined) ?? schema

/** Data that is written in another way than it is read. */
export const withSent = (written: JsonObject, taken: JsonObject): JsonObject =>
  ({ ...written, [sent]: taken }) as JsonObject

/** `password = CharField(write_only=True)` is no part of an answer. */
export function withoutSecrets(schema: JsonObject): JsonObject {
  const all = Object.entries(recordOf(schema.properties))
  const shown = all.filter(([, one]) => !recordOf(one).writeOnly)
  if (shown.length === all.length) return schema
  const properties = Object.fromEntries(shown)
  const required = listOf(schema.required).filter((name) => Object.hasOwn(properties, String(name)))
  return withSent({ ...schema, properties, required }, schema)
}

/** Whether a request has to bring less, or something else, than what stands in an answer. */
export const holdsGiven = (value: unknown, checked?: Checked): boolean =>
  Array.isArray(value)
    ? value.some((one) => holdsGiven(one, checked))
    : isRecord(value) &&
      (givenIn(value).length > 0 ||
        sentFor(value) !== value ||
        Object.values(groupsIn(value)).some((all) => !isChecked(all, checked)) ||
        Object.values(value).some((one) => holdsGiven(one, checked)))

/** The same schema for a request; a component may have another name there. */
export function asAsked(value: unknown, renamed: (reference: string) => string, checked?: Checked): unknown {
  if (Array.isArray(value)) return value.map((one) => asAsked(one, renamed, checked))
  if (!isRecord(value)) return value
  const taken = sentFor(value)
  // What may be anything says so beside its text.
  if (taken === value && Object.keys(value).length === 0) return value
  if (taken !== value) return asAsked(taken, renamed, checked)
  const asked = askedIn(value, checked)
  const entries = Object.entries(value).flatMap(([name, one]): [string, unknown][] => {
    if (name === '$ref' && typeof one === 'string') return [[name, renamed(one)]]
    if (name !== 'required' || !Array.isArray(one)) return [[name, asAsked(one, renamed, checked)]]
    return asked.length > 0 ? [[name, asked]] : []
  })
  return Object.fromEntries(entries)
}
