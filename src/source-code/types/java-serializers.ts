/*
 * Works out the JSON of fields and classes whose annotations give them a form of their own.
 * `writtenAs` asks `serializerOf` first and turns to raw values, references, shapes and patterns
 * when no serializer is found. `serializerOf` and `readerOf` don't look into the class they find:
 * they hand back its type with a function `as`, which takes the code of a class and gives a
 * schema. Those functions judge by the names and order of calls, or by a return type, and answer
 * `{}` where these settle nothing.
 */
import type { JsonObject } from '../../base/record'
import type { Argument, Field, Mark, TypeCode } from '../code'
import {
  anything,
  boolean,
  callsIn,
  format,
  int64,
  markOf,
  namedArgument,
  number,
  plain,
  string,
  textArgument,
} from './basics'
import { allWritten } from './given'
import type { Property, Writing } from './rules'

// Fields and types that are written in a way of their own.

/** `@JsonFormat(shape = JsonFormat.Shape.OBJECT)` */
export function shapeOf(one: { marks: readonly Mark[] }): string | undefined {
  const said = namedArgument(markOf(one, 'JsonFormat')?.args ?? [], 'shape')
  // `JsonFormat.Shape.OBJECT` and a bare `OBJECT` both come out as `OBJECT`.
  return said?.is === 'member' || said?.is === 'name' ? said.name : undefined
}

/**
 * Keyed by what remains of a method's name without `write` and `Field`. `{}` stands for a value of
 * which nothing can be said.
 */
const kindsWritten: Record<string, JsonObject> = {
  String: string,
  Number: number,
  Boolean: boolean,
  Object: {},
  POJO: {},
  // Some JSON that was kept as a text.
  Raw: anything,
  RawValue: anything,
}

/** `json.writeNumber(type.getCode())`, where a serializer writes nothing else, or an object field by field */
export function writtenIn({ methods }: TypeCode): JsonObject {
  const body = methods.find(({ name }) => name === 'serialize')?.body
  const all = [...callsIn(body)]
  // `super.serialize(…)` may write something else.
  if (all.some(({ name }) => name === 'serialize')) return {}
  // `writeNull` is dropped, so that a serializer with `writeNull()` for null and `writeString(…)`
  // otherwise still gives a string. `writeNullField` isn't dropped, and makes its object `{}`.
  return writtenBy(all.filter(({ name }) => /^write(?!Null$)/.test(name)))
}

type Written = readonly { name: string; args: readonly Argument[] }[]

function writtenBy(calls: Written): JsonObject {
  const first = calls[0]?.name
  if (first === 'writeStartObject') return objectIn(calls.slice(1))
  // The outer pair is cut off and the rest judged anew: `writeStartArray`, `writeString`,
  // `writeEndArray` gives an array of strings.
  if (first === 'writeStartArray' && calls.at(-1)?.name === 'writeEndArray')
    return { type: 'array', items: writtenBy(calls.slice(1, -1)) }
  // The set compares by identity, which works because a name gives the same object of
  // `kindsWritten` each time: two `writeString` leave one entry, `writeString` and `writeNumber`
  // leave two, which means `{}`. Without calls, `only` is `{}`.
  const [only = {}, another] = new Set(
    calls.map(({ name }) => kindsWritten[name.slice('write'.length)] ?? {}),
  )
  return another ? {} : only
}

/** `json.writeStringField("id", …)`, `json.writeFieldName("id"); json.writeString(…)` */
function objectIn(calls: Written): JsonObject {
  const properties: Record<string, JsonObject> = {}
  // The name from `writeFieldName` that still waits for its value.
  let named: string | undefined
  for (const [at, { name, args }] of calls.entries()) {
    // The first end has to be the last call. If anything follows, such as a second object in
    // another branch, the properties so far don't tell the whole.
    if (name === 'writeEndObject')
      return at === calls.length - 1 ? allWritten({ type: 'object', properties }) : {}
    // `writeStringField` gives `String` and `Field`, `writeString` gives `String` alone.
    const [, kind = '', isField] = /^write(\w+?)(Field)?$/.exec(name) ?? []
    const said = plain(args[0]?.value)
    if (name === 'writeFieldName' && typeof said === 'string') {
      named = said
      continue
    }
    const key = isField ? said : named
    // One name that isn't a plain text, or one kind that isn't known, gives up the whole object
    // instead of describing part of it. Nested objects end here, too: `StartObject` is no known
    // kind.
    if (typeof key !== 'string' || !Object.hasOwn(kindsWritten, kind)) return {}
    properties[key] = kindsWritten[kind]!
    // A name serves for one value; a second value without a name of its own then ends in `{}`.
    named = undefined
  }
  return {}
}

/** `class ToText extends StdConverter<ShopName, String> { String convert(ShopName name) }`; JAXB has `marshal`. */
function convertedIn({ methods }: TypeCode): JsonObject {
  // Goes by the declared return type, not by the body: `String convert(…)` gives a string, `Long
  // convert(…)` a number.
  const type = methods.find(({ name }) => name === 'convert' || name === 'marshal')?.returns
  const name = type?.is === 'named' ? type.name : ''
  if (name === 'String' || name === 'UUID') return string
  return /^(?:Integer|Long|Double|BigDecimal)$/.test(name) ? number : name === 'Boolean' ? boolean : {}
}

/** `@JsonSerialize(using = MoneySerializer.class)`, `@JsonSerialize(converter = ToText.class)`, above a field or a class */
export function serializerOf(of: TypeCode | Field): Writing | undefined {
  const args = markOf(of, 'JsonSerialize')?.args ?? []
  // The order decides: `using` comes before `contentUsing`, and the first that names a usable
  // class is taken.
  for (const [name, as] of [
    ['using', writtenIn],
    ['contentUsing', writtenIn],
    ['converter', convertedIn],
    ['contentConverter', convertedIn],
  ] as const) {
    const said = namedArgument(args, name)
    const type = said?.is === 'type' ? said.type : undefined
    if (type?.is !== 'named' || writesAsUsual.test(type.name)) continue
    const isMap = 'type' in of && of.type?.is === 'named' && of.type.name.endsWith('Map')
    // Serializers of content describe one item, so the list or map around it is added here. A
    // class, unlike a field, has no `type` to tell a map by and gets a list.
    const around = (item: JsonObject): JsonObject =>
      isMap ? { type: 'object', additionalProperties: item } : { type: 'array', items: item }
    return {
      type,
      as,
      known: /^ToString(?:Serializer|SerializerBase)$/.test(type.name) ? string : momentShown(of),
      ...(name.startsWith('content') && { each: around }),
    }
  }
  return undefined
}

/** `@Schema(example = "2022-04-10T16:23:35.684Z")` shows how a package writes a date. */
const momentShown = (of: { marks: readonly Mark[] }): JsonObject | undefined =>
  /^\d{4}-\d\d?-\d\d?T\d/.test(textArgument(markOf(of, 'Schema', 'ApiModelProperty'), 'example') ?? '')
    ? format('date-time')
    : undefined

/** Of the package that knows these types. */
const writesAsUsual =
  /^(?:LocalDate|LocalTime|LocalDateTime|Instant|ZonedDateTime|OffsetDateTime|Duration|UUID)(?:Des|S)erializer$/

/** `Money.parse(json.getText())`: what a deserializer makes of a text may be anything. */
function readIn({ methods }: TypeCode): JsonObject {
  const calls = [...callsIn(methods.find(({ name }) => name === 'deserialize')?.body)]
  const read = calls.filter(({ name }) => /^(?:get|readValue)/.test(name) && name !== 'getCodec')
  // `every` holds for an empty list, hence the check of the length. `getText` alone gives a
  // string; together with `getIntValue` it gives `{}`.
  return read.length > 0 && read.every(({ name }) => /^get(?:Text|ValueAsString)$/.test(name)) ? string : {}
}

/** `@JsonDeserialize(using = MoneyReader.class)`, where that isn't for texts, numbers or lists, which stay what they are */
export function readerOf(field: Field): Writing | undefined {
  const said = namedArgument(markOf(field, 'JsonDeserialize')?.args ?? [], 'using')
  const isPlain = field.type?.is !== 'named' || staysSo.test(field.type.name)
  return said?.is === 'type' && said.type.is === 'named' && !isPlain && !writesAsUsual.test(said.type.name)
    ? { type: said.type, as: readIn }
    : undefined
}
/**
 * Matched against the whole name: `ArrayList` and `byte[]` stay as they are, `Money` doesn't.
 */
const staysSo =
  /^(?:String|[Ll]ong|int|Integer|[Dd]ouble|[Ff]loat|[Ss]hort|[Bb]oolean|Big\w+|\w*(?:List|Set|Map|Collection)|\w+\[\])$/

/** `@JsonSerialize(…)`, `@JsonFormat(pattern = "yyyy-MM-dd HH:mm")` */
export function writtenAs(field: Field): Pick<Property, 'instead' | 'by'> {
  // A serializer decides alone: a pattern or shape beside it is not looked at.
  const by = serializerOf(field)
  if (by) return { by }
  if (markOf(field, 'JsonRawValue')) return { instead: anything }
  // `@JsonIdentityReference(alwaysAsId = true)`: what tells its type apart.
  if (plain(namedArgument(markOf(field, 'JsonIdentityReference')?.args ?? [], 'alwaysAsId')) === true)
    return { instead: {} }
  const pattern = textArgument(markOf(field, 'JsonFormat'), 'pattern')
  const shape = shapeOf(field)
  const isNumber = /^(?:[Ll]ong|[Ii]nt(?:eger)?|[Ss]hort|[Dd]ouble|[Ff]loat|Big\w+)$/.test(
    field.type?.is === 'named' ? field.type.name : '',
  )
  // A pattern changes nothing of a number.
  if (isNumber) return shape === 'STRING' ? { instead: string } : {}
  const type = field.type?.is === 'named' ? field.type.name : ''
  // Covers `NUMBER_INT` and `NUMBER_FLOAT` as well. Jackson can write these three types as seconds
  // with a fraction, which `int64` would rule out.
  if (/^NUMBER/.test(shape ?? ''))
    return { instead: /^(?:Instant|ZonedDateTime|OffsetDateTime)$/.test(type) ? number : int64 }
  if (pattern === undefined) return {}
  // `yyyy-MM-dd` is what the format `date` means. Others, such as `yyyy-MM-dd HH:mm`, fit no
  // standard format and stay plain strings.
  return { instead: pattern === 'yyyy-MM-dd' ? format('date') : string }
}
