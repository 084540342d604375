import type { JsonObject } from '../../base/record'
import type { Argument, Expression, Field, FunctionCode, Mark, Type, TypeCode } from '../code'
import {
  anything,
  argumentOf,
  boolean,
  callsIn,
  format,
  int64,
  markOf,
  namedArgument,
  number,
  plain,
  respelled,
  string,
  textArgument,
} from './basics'
import type { Habits, Kinds, Omits, Property, Writing } from './rules'

// Jackson, which Spring and most servers of JAX-RS write JSON with, asks the getters of an object for what it holds.

const isLombok = ({ marks }: { marks: readonly { name: string }[] }) =>
  marks.some(({ name }) => /^(?:Data|Getter|Value)$/.test(name))

const isFlag = ({ type }: Field): boolean => type?.is === 'named' && type.name === 'boolean'

/** `getURL()` is `url`, `isOpen()` is `open`. */
function propertyOf(method: FunctionCode): string | undefined {
  const { name, parameters, returns, fixed, exported } = method
  const [, how, rest = ''] = /^(get|is)([A-Z].*)$/.exec(name) ?? []
  const type = returns?.is === 'named' ? returns.name : ''
  // `@JsonProperty("list_separator") abstract String listSeparator()`
  const isNamed =
    markOf(method, 'JsonProperty', 'JsonGetter', 'JsonAnyGetter') !== undefined &&
    returns !== undefined &&
    type !== 'void'
  if (!how && isNamed && !fixed && parameters.length === 0) return name
  const isGetter = how === 'get' ? type !== 'void' : /^[bB]oolean$/.test(type)
  // `@JsonGetter("keys") private Map<String, Key> getOldKeys()`
  if (!how || !isGetter || !returns || !(exported || isNamed) || fixed || parameters.length > 0)
    return undefined
  return rest.replace(/^[A-Z]+/, (start) => start.toLowerCase())
}

const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** With one of these, JSON has all fields of a class, or this one. */
const showsFields = /^(?:Data|Getter|Value|JsonAutoDetect|Xml\w+|Jsonb\w+)$/
const showsField = /^(?:Getter|Json(?!Ignore)\w*|Xml(?!Transient)\w+|SerializedName|JSONField)$/

/** A field that only its own class can read, as others have getters. */
const isClosed = (field: Field, { marks }: TypeCode) =>
  !field.exported &&
  !marks.some(({ name }) => showsFields.test(name)) &&
  !field.marks.some(({ name }) => showsField.test(name))

const isSet = ({ name }: Field, { methods }: TypeCode) =>
  methods.some((method) =>
    method.name === 'constructor'
      ? method.parameters.some((one) => one.name === name)
      : sameName(method.name, `set${name}`),
  )

/** `@JsonProperty(access = WRITE_ONLY)` */
const onlyTaken: Mark = {
  name: 'JsonProperty',
  args: [{ name: 'access', value: { is: 'member', of: { is: 'name', name: 'Access' }, name: 'WRITE_ONLY' } }],
  line: 0,
}

const ignored: Mark = { name: 'JsonIgnore', args: [], line: 0 }

/**
 * `@JsonCreator Status(@JsonProperty("is_ready") boolean ready)`: Jackson calls the field so in both directions, unless
 * that or its getter has a name of its own.
 */
function namedByCreator({ methods }: TypeCode, { name, marks }: Field): Mark[] {
  if (marks.some((mark) => mark.name === 'JsonProperty')) return []
  const makers = methods.filter((one) => one.name === 'constructor' || markOf(one, 'JsonCreator'))
  const named = makers.flatMap(({ parameters }) =>
    parameters.flatMap((one) => (one.name === name ? (markOf(one, 'JsonProperty') ?? []) : [])),
  )
  // Whether a parameter is required says nothing of answers.
  return named
    .slice(0, 1)
    .map((mark) => ({ ...mark, args: mark.args.filter((one) => !one.name || one.name === 'value') }))
    .filter(({ args }) => args.length > 0)
}

/** What stands above a type for JSON holds for those that build on it. */
export function saidAbove(owner: TypeCode, above: readonly TypeCode[]): TypeCode {
  const said = above.flatMap(({ marks }) => marks.filter(({ name }) => isInherited.test(name)))
  const more = said.filter(
    ({ name }, at) => !markOf(owner, name) && said.findIndex((one) => one.name === name) === at,
  )
  const whole = hiddenAbove(owner, above)
  return more.length > 0 ? { ...whole, marks: [...whole.marks, ...more] } : whole
}
const isInherited = /^Json(?:Include|AutoDetect)$/

/** What hides a getter holds for whatever overrides it: `@JsonIgnore public abstract String getCategory();` */
function hiddenAbove(owner: TypeCode, above: readonly TypeCode[]): TypeCode {
  const hidden = new Set(
    above.flatMap(({ methods }) =>
      methods.filter((one) => markOf(one, 'JsonIgnore')).map(({ name }) => name),
    ),
  )
  const isHidden = ({ name, marks }: FunctionCode) =>
    hidden.has(name) && !marks.some((one) => one.name.startsWith('Json'))
  if (!owner.methods.some(isHidden)) return owner
  const methods = owner.methods.map((one) =>
    isHidden(one) ? { ...one, marks: [...one.marks, ignored] } : one,
  )
  return { ...owner, methods }
}

/** An override may hide what the type above shows: `@JsonIgnore @Override public Long getLastModified()`. */
export const hiddenByBean = ({ methods }: TypeCode, spelling: string | undefined): readonly string[] =>
  methods.flatMap((one) => {
    const name = markOf(one, 'JsonIgnore') && propertyOf(one)
    return name ? [spelling ? respelled(name, spelling) : name] : []
  })

/** All that is written of an object, with what the program's own constraints ask of it. */
export function writtenOfBean(owner: TypeCode, habits: Habits): readonly Field[] {
  const { refusingNull, knowsParameters } = habits
  const all = fieldsOfBean(owner, habits).map((field) => {
    const named = knowsParameters ? namedByCreator(owner, field) : []
    return named.length > 0 ? { ...field, marks: [...field.marks, ...named] } : field
  })
  if (!refusingNull?.size) return all
  return all.map((field) => {
    const own = field.marks.filter(({ name }) => refusingNull.has(name))
    return own.length > 0
      ? { ...field, marks: [...field.marks, ...own.map((one) => ({ ...one, name: 'NotNull' }))] }
      : field
  })
}

/** A getter may say more of a field, or have none. */
function fieldsOfBean(owner: TypeCode, { hasAllFields }: Habits): readonly Field[] {
  const getters = owner.methods.flatMap((method) => {
    const name = propertyOf(method)
    return name === undefined ? [] : [{ name, method }]
  })
  const told = new Set<FunctionCode>()
  const fields = owner.fields.map((field): Field => {
    if (field.fixed) return field
    // `boolean isOpen` has the getter `isOpen()`.
    const open = /^is[A-Z]/.test(field.name) && isFlag(field) ? field.name.slice(2) : undefined
    const getter = getters.find(
      ({ name }) => sameName(name, field.name) || (open !== undefined && sameName(name, open)),
    )
    if (!getter) {
      const isRead = isLombok(owner) || isLombok(field)
      if (!isRead && markOf(field, 'Transient')) return { ...field, hidden: true }
      if (!hasAllFields && getters.length > 0 && isClosed(field, owner))
        return isSet(field, owner)
          ? { ...field, marks: [...field.marks, onlyTaken] }
          : { ...field, hidden: true }
      return open !== undefined && isRead ? renamed(field, open) : field
    }
    const { returns, marks } = getter.method
    told.add(getter.method)
    // `@JsonIgnore` above a getter ends there where the field or its setter is named for JSON.
    if (markOf(getter.method, 'JsonIgnore', 'JsonbTransient', 'XmlTransient')) {
      if (markOf(field, 'JsonProperty')) return field
      const isTaken = owner.methods.some(
        (one) => sameName(one.name, `set${field.name}`) && markOf(one, 'JsonProperty', 'JsonSetter'),
      )
      return { ...field, marks: [...field.marks, isTaken ? onlyTaken : ignored] }
    }
    const { hidden: _, ...shown } = field
    const own = markOf(getter.method, 'JsonProperty')
      ? field.marks.filter(({ name }) => name !== 'JsonIgnore')
      : field.marks
    const whole = { ...shown, marks: [...own, ...marks], ...(returns && { type: returns }) }
    return sameName(getter.name, field.name) ? whole : renamed(whole, getter.name)
  })
  const isTaken = (name: string) =>
    owner.methods.some(
      (one) =>
        sameName(one.name, `set${name}`) && (one.exported || markOf(one, 'JsonProperty', 'JsonSetter')),
    )
  const more = getters.flatMap(({ name, method }): Field[] => {
    const { returns, marks, doc } = method
    const value = madeBy(method)
    const own = { ...(!isTaken(name) && { computed: true }), ...(doc && { doc }), ...(value && { value }) }
    return returns ? [{ name, type: returns, marks, ...own }] : []
  })
  return [...fields, ...more.filter((_, index) => !told.has(getters[index]!.method))]
}

/** `getFullName() { return first + " " + last; }` is never null. */
function madeBy({ body }: FunctionCode): Expression | undefined {
  const [only] = body
  const value = only?.is === 'return' ? only.value : undefined
  const isMade = value?.is === 'call' ? value.makes : /^(?:text|joined|list|object)$/.test(value?.is ?? '')
  return isMade ? value : undefined
}

const renamed = (field: Field, name: string): Field => ({
  ...field,
  name: name.charAt(0).toLowerCase() + name.slice(1),
})

/** `@JsonInclude(Include.NON_NULL)`, and how it was written before. */
export function omitsOf(of: { marks: readonly Mark[] }): Omits | undefined {
  const mark = markOf(of, 'JsonInclude', 'JsonSerialize')
  const said = mark && (namedArgument(mark.args, 'include') ?? argumentOf(mark, 'value'))
  if (!said) return mark?.name === 'JsonInclude' ? 'nothing' : undefined
  return omitsOfBean(JSON.stringify(said))
}

/** What Jackson leaves out by one of its rules: `NON_NULL`, `non_empty` */
export function omitsOfBean(rule: string): Omits | undefined {
  const [, always, empty, usual, none] =
    /\b(?:(always)|non[-_]?(?:(empty)|(default)|(null|absent)))\b/i.exec(rule) ?? []
  return always ? 'nothing' : empty ? 'empty' : usual ? 'usual' : none ? 'null' : undefined
}

const isPrimitive = (type: Type | undefined): boolean =>
  type?.is === 'named' && /^(?:int|long|double|float|short|byte|char|boolean)$/.test(type.name)

/** What a store never has without a value, or fills itself. */
const isFilled =
  /^(?:Not(?:Null|Blank|Empty)|Non[nN]ull|(?:Embedded|Table|Mongo)?Id|Version|Created(?:Date|By)|(?:Creation|Update)Timestamp|(?:One|Many)ToMany|ElementCollection)$/

/** Whether an answer may have null there: `String note` of which nothing else is said. */
export function mayBeNull({ name, type, value, marks }: Field): boolean {
  if (marks.some(({ name }) => name === 'Nullable')) return true
  const isSaid = marks.some(
    ({ name, args }) =>
      isFilled.test(name) ||
      args.some((one) => /^(?:nullable|optional)$/.test(one.name ?? '') && plain(one.value) === false),
  )
  const isNull = value?.is === 'constant' && value.value === null
  return !isPrimitive(type) && !isSaid && name !== 'id' && (!value || isNull)
}

const valueIn = (owner: TypeCode) => owner.methods.find((one) => markOf(one, 'JsonValue'))

/** `@JsonValue String getCode()` is all that is written of an object. */
export const writerOfBean = (owner: TypeCode): { method: string } | undefined => {
  const method = owner.sort === 'enum' ? undefined : valueIn(owner)
  return method && { method: method.name }
}

/** The field that a method gives; undefined if it calls something. */
const fieldGiven = ({ body }: FunctionCode): string | undefined => {
  const [only] = body
  const value = only?.is === 'return' ? only.value : undefined
  return value?.is === 'name' || value?.is === 'member' ? value.name : undefined
}

/** Which argument a field gets when its object is made. */
function argumentFor(given: string | undefined, { methods, fields }: TypeCode): number {
  const maker = methods.find((one) => one.name === 'constructor')
  if (!maker) return fields.filter(({ fixed }) => !fixed).findIndex(({ name }) => name === given)
  const set = maker.body.find(
    (one) => one.is === 'set' && (one.to.is === 'member' || one.to.is === 'name') && one.to.name === given,
  )
  const from = set?.is === 'set' && set.value.is === 'name' ? set.value.name : given
  return maker.parameters.findIndex(({ name }) => name === from)
}

/** What stands for a choice: its name, or what `@JsonValue` means. */
export function choiceOfBean({ name, value }: Field, owner: TypeCode): string | number | undefined {
  const method = valueIn(owner)
  const field = owner.fields.find((one) => markOf(one, 'JsonValue'))
  if (!method && !field) return name
  const given = field?.name ?? (method && fieldGiven(method))
  const said = given && value?.is === 'list' ? plain(value.items[argumentFor(given, owner)]) : undefined
  if (typeof said === 'string' || typeof said === 'number') return said
  const calls = [...callsIn(method?.body)].map((one) => one.name)
  if (calls.includes('toLowerCase')) return name.toLowerCase()
  return !given && calls.some((one) => one === 'name' || one === 'toString') ? name : undefined
}

/** Of what type that is, where the choices themselves can't be told. */
export const chosenOfBean = (owner: TypeCode): Type | undefined =>
  shapeOf(owner) === 'OBJECT'
    ? { is: 'object', fields: fieldsOfBean(owner, {}).filter(({ fixed }) => !fixed) }
    : (valueIn(owner)?.returns ?? owner.fields.find((one) => markOf(one, 'JsonValue'))?.type)

/** `@JsonFormat(shape = JsonFormat.Shape.OBJECT)` */
export function shapeOf(one: { marks: readonly Mark[] }): string | undefined {
  const said = namedArgument(markOf(one, 'JsonFormat')?.args ?? [], 'shape')
  return said?.is === 'member' || said?.is === 'name' ? said.name : undefined
}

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
  const calls = all.filter(({ name }) => /^write(?!Null$)/.test(name))
  if (calls[0]?.name === 'writeStartObject') return objectIn(calls.slice(1))
  const [only = {}, another] = new Set(
    calls.map(({ name }) => kindsWritten[name.slice('write'.length)] ?? {}),
  )
  return another ? {} : only
}

/** `json.writeStringField("id", …)`, `json.writeFieldName("id"); json.writeString(…)` */
function objectIn(calls: readonly { name: string; args: readonly Argument[] }[]): JsonObject {
  const properties: Record<string, JsonObject> = {}
  let named: string | undefined
  for (const [at, { name, args }] of calls.entries()) {
    if (name === 'writeEndObject') return at === calls.length - 1 ? { type: 'object', properties } : {}
    const [, kind = '', isField] = /^write(\w+?)(Field)?$/.exec(name) ?? []
    const said = plain(args[0]?.value)
    if (name === 'writeFieldName' && typeof said === 'string') {
      named = said
      continue
    }
    const key = isField ? said : named
    if (typeof key !== 'string' || !Object.hasOwn(kindsWritten, kind)) return {}
    properties[key] = kindsWritten[kind]!
    named = undefined
  }
  return {}
}

/** `class ToText extends StdConverter<ShopName, String> { String convert(ShopName name) }` */
function convertedIn({ methods }: TypeCode): JsonObject {
  const type = methods.find(({ name }) => name === 'convert')?.returns
  const name = type?.is === 'named' ? type.name : ''
  if (name === 'String' || name === 'UUID') return string
  return /^(?:Integer|Long|Double|BigDecimal)$/.test(name) ? number : name === 'Boolean' ? boolean : {}
}

/** `@JsonSerialize(using = MoneySerializer.class)`, `@JsonSerialize(converter = ToText.class)`, above a field or a class */
export function serializerOf(of: { marks: readonly Mark[] }): Writing | undefined {
  const args = markOf(of, 'JsonSerialize')?.args ?? []
  for (const [name, as] of [
    ['using', writtenIn],
    ['converter', convertedIn],
  ] as const) {
    const said = namedArgument(args, name)
    const type = said?.is === 'type' ? said.type : undefined
    if (type?.is !== 'named' || writesAsUsual.test(type.name)) continue
    return { type, as, ...(/^ToString(?:Serializer|SerializerBase)$/.test(type.name) && { known: string }) }
  }
  return undefined
}
/** Of the package that knows these types. */
const writesAsUsual =
  /^(?:LocalDate|LocalTime|LocalDateTime|Instant|ZonedDateTime|OffsetDateTime|Duration|UUID)Serializer$/

/** `@JsonSerialize(…)`, `@JsonFormat(pattern = "yyyy-MM-dd HH:mm")` */
export function writtenAs(field: Field): Pick<Property, 'instead' | 'by'> {
  const by = serializerOf(field)
  if (by) return { by }
  if (markOf(field, 'JsonRawValue')) return { instead: anything }
  const pattern = textArgument(markOf(field, 'JsonFormat', 'JSONField'), 'pattern', 'format')
  const shape = shapeOf(field)
  const isNumber = /^(?:[Ll]ong|[Ii]nt(?:eger)?|[Ss]hort|[Dd]ouble|[Ff]loat|Big\w+)$/.test(
    field.type?.is === 'named' ? field.type.name : '',
  )
  if (shape === 'STRING' && isNumber) return { instead: string }
  if (/^NUMBER/.test(shape ?? '') && !isNumber) return { instead: int64 }
  if (pattern === undefined) return {}
  return { instead: pattern === 'yyyy-MM-dd' ? format('date') : string }
}

/** `@JsonTypeInfo(use = NAME, property = "kind") @JsonSubTypes({ @Type(value = Van.class, name = "van") })` */
export function kindsOfBean(owner: TypeCode): Kinds | undefined {
  const about = markOf(owner, 'JsonTypeInfo')
  const include = JSON.stringify(namedArgument(about?.args ?? [], 'include') ?? '')
  if (!about || /WRAPPER|EXTERNAL/.test(include)) return undefined
  const isNamed = /"NAME"/.test(JSON.stringify(namedArgument(about.args, 'use') ?? ''))
  const tag = textArgument(about, 'property') ?? (isNamed ? '@type' : undefined)
  const listed = argumentOf(markOf(owner, 'JsonSubTypes'), 'value')
  const all = (listed?.is === 'list' ? listed.items : [listed]).flatMap((one) => {
    const args = one?.is === 'call' ? one.args : []
    const type = namedArgument(args, 'value') ?? args.find(({ name }) => name === undefined)?.value
    const name = plain(namedArgument(args, 'name'))
    return type?.is === 'type' ? [{ type: type.type, ...(typeof name === 'string' && { name }) }] : []
  })
  return { ...(isNamed && { tag }), ...(all.length > 0 && { of: all }) }
}

/** How Jackson spells names by one of its strategies: `PropertyNamingStrategies.SnakeCaseStrategy.class`, `SNAKE_CASE` */
export function spellingOfBean(strategy: string): string | undefined {
  const plain = strategy.replace(/_/g, '').toLowerCase()
  const styles = {
    lowercase: 'lowercase',
    lowercasewithunderscores: 'snake_case',
    snakecase: 'snake_case',
    uppersnakecase: 'SCREAMING_SNAKE_CASE',
    kebabcase: 'kebab-case',
    uppercamelcase: 'PascalCase',
    pascalcase: 'PascalCase',
  }
  return Object.entries(styles).findLast(([name]) => plain.includes(name))?.[1]
}
