import type { JsonObject } from '../../base/record'
import { type Argument, type Expression, type FunctionCode, type Mark, named, type TypeCode } from '../code'
import { anything, argumentOf, boolean, callsIn, integer, markOf, number, string } from './basics'
import type { Writing } from './rules'

// `[JsonConverter(typeof(MoneyConverter))]`: a class that writes a property, or whatever has a type, in its own way.

/** These write what is written anyway: choices by their names, and dates as ISO 8601 has them. */
const writesAsUsual = /(?:StringEnum(?:Member)?|IsoDateTime)Converter$/

export function converterOf(of: { marks: readonly Mark[] }): Writing | undefined {
  const converter = argumentOf(markOf(of, 'JsonConverter'))
  const type = converter?.is === 'type' ? converter.type : undefined
  if (type?.is !== 'named' || writesAsUsual.test(type.name)) return undefined
  return { type, as: writtenIn, ...(/Unix\w*Converter$/.test(type.name) && { known: integer }) }
}

/** @param added the classes that write all that the program does, by the types that they write */
export function addedFor({ name }: TypeCode, added: ReadonlyMap<string, string>): Writing | undefined {
  const converter = added.get(name)
  return converter === undefined || writesAsUsual.test(converter)
    ? undefined
    : { type: named(converter), as: writtenIn }
}

/** `[TypeConverter(typeof(OrderIdConverter))] struct OrderId`, which shows nothing of what it holds, stands for a text. */
export function textOf(owner: TypeCode): Writing | undefined {
  const converter = argumentOf(markOf(owner, 'TypeConverter'))
  const isShut = owner.fields.every(({ hidden, fixed }) => hidden || fixed)
  return converter?.is === 'type' && isShut
    ? { type: converter.type, as: () => string, known: string }
    : undefined
}

/** `writer.WriteValue(amount.ToString())`: what a converter writes, where that is always of one kind. */
export function writtenIn(code: TypeCode, above: readonly TypeCode[] = []): JsonObject | undefined {
  const methods = [code, ...above].flatMap((one) => one.methods)
  // A factory makes a converter for each type, mostly to change how these are read, not written.
  if (methods.some(({ name }) => name === 'CreateConverter')) return undefined
  const body = methods.find(({ name }) => name === 'Write' || name === 'WriteJson')?.body
  // It leaves that to the one that writes choices by their names.
  if (/"name":"\w*StringEnum(?:Member)?Converter"/.test(JSON.stringify(body ?? ''))) return undefined
  // `Write(writer, id, options) => WriteText(writer, id)`
  const within = [...callsIn(body)].flatMap((call) => {
    const own = methods.find(({ name }) => name === call.name && !/^Write(?:Json)?$/.test(name))
    const inner = own ? [...callsIn(own.body)] : []
    return inner.some(({ name }) => name.startsWith('Write')) ? inner : [call]
  })
  const calls = within.filter(({ name }) => /^(?:Write|Serialize)/.test(name))
  // `writer.WriteStartArray(); foreach (…) writer.WriteStringValue(tag); writer.WriteEndArray();`
  const isList = calls[0]?.name === 'WriteStartArray' && calls.at(-1)?.name === 'WriteEndArray'
  const written = kindIn(isList ? calls.slice(1, -1) : calls, methods)
  return isList ? { type: 'array', items: written } : written
}

function kindIn(
  calls: readonly { name: string; args: readonly Argument[] }[],
  methods: readonly FunctionCode[],
): JsonObject {
  const kinds = new Set<JsonObject>()
  for (const { name, args } of calls) {
    const kind = kindOf(name, args, methods)
    if (kind) kinds.add(kind)
  }
  const [only = open, ...others] = kinds
  // One that writes whatever it holds: `class JsonValueConverter : JsonConverter<JsonValue>`
  if ([string, number, boolean, open].every((one) => kinds.has(one))) return { ...anything }
  // `if (isWhole) writer.WriteNumberValue(…); else writer.WriteStringValue(…);`
  return others.length === 0 ? only : kinds.has(open) ? open : { type: [...kinds].map(({ type }) => type) }
}

const open: JsonObject = {}

function kindOf(
  name: string,
  args: readonly Argument[],
  methods: readonly FunctionCode[],
): JsonObject | undefined {
  if (name === 'WriteNull' || name === 'WriteNullValue') return undefined
  if (name === 'WriteStringValue') return string
  if (name === 'WriteNumberValue') return number
  if (name === 'WriteBooleanValue') return boolean
  if (name !== 'WriteValue') return open
  const value = args[0]?.value
  return isText(value) ? string : (givenBy(value, methods) ?? open)
}

/** `writer.WriteValue(ToSeconds(span))`, by what that method of the converter gives back */
function givenBy(value: Expression | undefined, methods: readonly FunctionCode[]): JsonObject | undefined {
  const name = value?.is === 'call' && value.to.is === 'name' ? value.to.name : undefined
  const type = methods.find((one) => one.name === name)?.returns
  if (type?.is !== 'named') return undefined
  return type.name === 'string' ? string : /^(?:int|long|short)$/.test(type.name) ? integer : undefined
}

const isText = (value: Expression | undefined): boolean =>
  value?.is === 'text' ||
  value?.is === 'joined' ||
  (value?.is === 'call' && value.to.is === 'member' && value.to.name === 'ToString')
