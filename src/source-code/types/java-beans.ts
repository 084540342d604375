import type { Expression, Field, FunctionCode, Mark, Type, TypeCode } from '../code'
import { argumentOf, callsIn, markOf, namedArgument, plain, respelled, textArgument } from './basics'
import { isFetchedLater } from './java-inclusion'
import { shapeOf } from './java-serializers'
import type { Habits, Kinds, Writer } from './rules'

// Jackson, which Spring and most servers of JAX-RS write JSON with, asks the getters of an object for what it holds.

const isLombok = ({ marks }: { marks: readonly { name: string }[] }) =>
  marks.some(({ name }) => /^(?:Data|Getter|Value)$/.test(name))

const isFlag = ({ type }: Field): boolean => type?.is === 'named' && type.name === 'boolean'

/** `getURL()` is `url`, `isOpen()` is `open`. */
function propertyOf(method: FunctionCode): string | undefined {
  const { name, parameters, returns, fixed, exported } = method
  // `getpName()` is made for `pName`.
  const [, how, rest = ''] = /^(get|is)(\p{Lu}.*|\p{Ll}\p{Lu}.*)$/u.exec(name) ?? []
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
  return decapitalized(rest)
}

/** `getURL()` is about `url`, and `getPName()` about `pname`. */
const decapitalized = (name: string) => name.replace(/^\p{Lu}+/u, (start) => start.toLowerCase())

const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** With one of these, JSON has all fields of a class, or this one. */
const showsFields = /^(?:Data|Getter|Value|JsonAutoDetect|Xml\w+|Jsonb\w+)$/
const showsField = /^(?:Getter|Json(?!Ignore)\w*|Xml(?!Transient)\w+|SerializedName|JSONField)$/

/** A field that only its own class can read, as others have getters. */
const isClosed = (field: Field, { marks }: TypeCode, { knowsParameters }: Habits) => {
  // Spring's mapper doesn't know the annotations for XML.
  const isSaid = (shows: RegExp, all: readonly Mark[]) =>
    all.some(({ name }) => shows.test(name) && !(knowsParameters && name.startsWith('Xml')))
  return !field.exported && !isSaid(showsFields, marks) && !isSaid(showsField, field.marks)
}

/** What the maker of an object calls a part of it: `@JsonProperty("namespace") String name` */
const namesTaken = ({ methods }: TypeCode): string[] =>
  methods
    .filter((one) => one.name === 'constructor' || markOf(one, 'JsonCreator'))
    .flatMap(({ parameters }) =>
      parameters.map((one) => textArgument(markOf(one, 'JsonProperty'), 'value') ?? one.name),
    )

const isSet = ({ name }: Field, owner: TypeCode) =>
  namesTaken(owner).includes(name) || owner.methods.some((method) => sameName(method.name, `set${name}`))

/** `@JsonProperty(access = WRITE_ONLY)` */
const onlyTaken: Mark = {
  name: 'JsonProperty',
  args: [{ name: 'access', value: { is: 'member', of: { is: 'name', name: 'Access' }, name: 'WRITE_ONLY' } }],
  line: 0,
}

const ignored: Mark = { name: 'JsonIgnore', args: [], line: 0 }
const nullable: Mark = { name: 'Nullable', args: [], line: 0 }

/**
 * `@JsonCreator Status(@JsonProperty("is_ready") boolean ready)`: Jackson calls the field so in both directions, unless
 * that or its getter has a name of its own. One that is `required` there has to be sent, whatever calls it so.
 */
function saidByCreator({ methods }: TypeCode, { name, marks }: Field, knowsNames = false): Mark[] {
  const own = marks.find((mark) => mark.name === 'JsonProperty')
  const nameIn = (mark: Mark) => JSON.stringify(argumentOf(mark, 'value') ?? '')
  const makers = methods.filter((one) => one.name === 'constructor' || markOf(one, 'JsonCreator'))
  const [mark] = makers.flatMap(({ parameters }) =>
    parameters.flatMap((one) => {
      const said = markOf(one, 'JsonProperty')
      return said && (one.name === name || (own && nameIn(own) === nameIn(said))) ? [said] : []
    }),
  )
  if (!mark) return []
  const isNeeded = plain(namedArgument(mark.args, 'required')) === true
  const args = mark.args.filter((one) => !one.name || one.name === 'value')
  return [
    ...(knowsNames && !own && args.length > 0 ? [{ ...mark, args }] : []),
    ...(isNeeded ? [needed] : []),
  ]
}
/** Jackson makes nothing without it. */
const needed: Mark = { name: 'NonNull', args: [], line: 0 }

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

/** `@JsonIgnoreProperties({ "owner" })` above a class or a field */
export const namesIgnored = (of: { marks: readonly Mark[] }): string[] =>
  textsIn(markOf(of, 'JsonIgnoreProperties'))

export function textsIn(mark: Mark | undefined): string[] {
  const said = argumentOf(mark, 'value')
  return (said?.is === 'list' ? said.items : [said]).map(plain).filter((one) => typeof one === 'string')
}

const nameSaid = (of: Field | FunctionCode) => textArgument(markOf(of, 'JsonProperty', 'JsonGetter'), 'value')

/**
 * An override may hide what the type above shows, or call it otherwise: `@JsonIgnore @Override public Long getSent()`,
 * `@JsonProperty("sent_at") private Long sent`. A record has its own name for what an interface calls `isOpen()`.
 */
export const hiddenByBean = (owner: TypeCode, spelling: string | undefined): readonly string[] => {
  const isGone = (one: Field | FunctionCode, name: string | undefined) =>
    name !== undefined && (markOf(one, 'JsonIgnore') || (nameSaid(one) ?? name) !== name)
  const names = [
    ...owner.methods.map((one) => (isGone(one, propertyOf(one)) ? propertyOf(one) : undefined)),
    ...owner.fields.map((one) => (nameSaid(one) && isGone(one, one.name) ? one.name : undefined)),
    ...owner.fields.map(({ name, exported }) => {
      const [, rest] = /^(?:is|get)(\p{Lu}.*)$/u.exec(name) ?? []
      return exported && rest ? decapitalized(rest) : undefined
    }),
  ].filter((name) => name !== undefined)
  return [...namesIgnored(owner), ...names.map((name) => (spelling ? respelled(name, spelling) : name))]
}

/** All that is written of an object, with what the program's own constraints ask of it. */
export function writtenOfBean(owner: TypeCode, habits: Habits): readonly Field[] {
  const { refusingNull, knowsParameters, views, lacksUnfetched } = habits
  const found = fieldsOfBean(owner, habits)
  // `@JsonGetter("id") Long getReference()` takes the place of `getId()`.
  const said = new Set(found.map(nameSaid))
  const shown = found
    .filter((field) => nameSaid(field) !== undefined || !said.has(field.name))
    .filter((field) => !views || isSeen(field, owner, views))
    .map(writtenLike)
    .map((field) =>
      lacksUnfetched && isFetchedLater(field) ? { ...field, marks: [...field.marks, nullable] } : field,
    )
  const all = shown.map((field) => {
    const said = saidByCreator(owner, field, knowsParameters)
    return said.length > 0 ? { ...field, marks: [...field.marks, ...said] } : field
  })
  if (!refusingNull?.size) return all
  return all.map((field) => {
    const own = field.marks.filter(({ name }) => refusingNull.has(name))
    return own.length > 0
      ? { ...field, marks: [...field.marks, ...own.map((one) => ({ ...one, name: 'NotNull' }))] }
      : field
  })
}

/** `@JsonSerialize(as = Place.class) Object place` */
function writtenLike(field: Field): Field {
  const like = namedArgument(markOf(field, 'JsonSerialize')?.args ?? [], 'as')
  return like?.is === 'type' ? { ...field, type: like.type } : field
}

/** `@JsonView(Views.Short.class)`, above a field or for all of a class */
function isSeen(field: Field, owner: TypeCode, views: ReadonlySet<string>): boolean {
  const said = argumentOf(markOf(field, 'JsonView') ?? markOf(owner, 'JsonView'), 'value')
  const all = said?.is === 'list' ? said.items : [said]
  return all.some(
    (one) => one?.is === 'type' && one.type.is === 'named' && views.has(one.type.name.split('.').at(-1)!),
  )
}

/** Whatever has one of these is a property, even if another part of it is hidden. */
const naming = [
  'JsonProperty',
  'JsonUnwrapped',
  'JsonSerialize',
  'JsonFormat',
  'JsonTypeInfo',
  'JsonRawValue',
  'JsonView',
]

/** A getter may say more of a field, or have none. */
function fieldsOfBean(owner: TypeCode, habits: Habits): readonly Field[] {
  const { hasAllFields, hasOnlyFields, language } = habits
  const detected = JSON.stringify(markOf(owner, 'JsonAutoDetect')?.args ?? '')
  const isClosedToGetters =
    hasOnlyFields || /"getterVisibility"(?:(?!"name":"\w+Visibility").)*"NONE"/.test(detected)
  const getters = owner.methods.flatMap((method) => {
    if (isClosedToGetters && !markOf(method, 'JsonProperty', 'JsonGetter', 'JsonAnyGetter')) return []
    const name = propertyOf(method)
    return name === undefined ? [] : [{ name, method }]
  })
  // A class with neither may be written by something else than Jackson.
  const hasOpenPart = getters.length > 0 || owner.fields.some(({ exported, fixed }) => exported && !fixed)
  const told = new Set<FunctionCode>()
  const fields = owner.fields.map((field): Field => {
    if (field.fixed) return field
    // `boolean isOpen` has the getter `isOpen()`.
    const open = /^is\p{Lu}/u.test(field.name) && isFlag(field) ? field.name.slice(2) : undefined
    const getter = getters.find(
      ({ name }) => sameName(name, field.name) || (open !== undefined && sameName(name, open)),
    )
    if (!getter) {
      // `@Getter(AccessLevel.NONE) private String secret`
      if (/"NONE"/.test(JSON.stringify(markOf(field, 'Getter')?.args ?? '')))
        return { ...field, marks: [...field.marks, onlyTaken] }
      const isRead = isLombok(owner) || isLombok(field)
      if (!isRead && markOf(field, 'Transient')) return { ...field, hidden: true }
      if (!hasAllFields && hasOpenPart && isClosed(field, owner, habits))
        return isSet(field, owner)
          ? { ...field, marks: [...field.marks, onlyTaken] }
          : { ...field, hidden: true }
      if (open !== undefined && isRead) return renamed(field, open)
      // What Lombok makes for `pName` is `getPName()`.
      const name = isRead && !language ? decapitalized(capital(field.name)) : field.name
      return name === field.name || field.marks.some((one) => showsField.test(one.name))
        ? field
        : { ...field, name }
    }
    const { returns, marks } = getter.method
    told.add(getter.method)
    // `@JsonIgnore` above a getter ends there where the field or its setter is named for JSON.
    if (markOf(getter.method, 'JsonIgnore', 'JsonbTransient', 'XmlTransient')) {
      if (markOf(field, ...naming)) return field
      const isTaken = owner.methods.some(
        (one) => sameName(one.name, `set${field.name}`) && markOf(one, 'JsonProperty', 'JsonSetter'),
      )
      return { ...field, marks: [...field.marks, isTaken ? onlyTaken : ignored] }
    }
    const { hidden: _, ...shown } = field
    const own = markOf(getter.method, 'JsonProperty', 'JsonGetter')
      ? field.marks.filter(({ name }) => name !== 'JsonIgnore')
      : field.marks
    const whole = { ...shown, marks: [...own, ...marks], ...(returns && { type: returns }) }
    const isCalledSo = field.exported || (language && sameName(getter.name, field.name))
    return isCalledSo ? whole : { ...whole, name: getter.name }
  })
  const isTaken = (name: string) =>
    namesTaken(owner).includes(name) ||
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

/** Without a setter, requests fill the field: `JsonNode data` beside `String getData()` */
export function takenAs({ name, type }: Field, { fields, methods }: TypeCode): Type | undefined {
  if (methods.some((one) => sameName(one.name, `set${name}`))) return undefined
  const held = fields.find((one) => !one.fixed && sameName(one.name, name))?.type
  return JSON.stringify(held) === JSON.stringify(type) ? undefined : held
}

/** `getFullName() { return first + " " + last; }` is never null. */
function madeBy({ body }: FunctionCode): Expression | undefined {
  const [only] = body
  const value = only?.is === 'return' ? only.value : undefined
  const isMade = value?.is === 'call' ? value.makes : /^(?:text|joined|list|object)$/.test(value?.is ?? '')
  return isMade ? value : undefined
}

const capital = (name: string) => name.charAt(0).toUpperCase() + name.slice(1)

const renamed = (field: Field, name: string): Field => ({
  ...field,
  name: name.charAt(0).toLowerCase() + name.slice(1),
})

const valueIn = (owner: TypeCode) => owner.methods.find((one) => markOf(one, 'JsonValue'))

const fieldIn = (owner: TypeCode) => owner.fields.find((one) => markOf(one, 'JsonValue'))

/** `@JsonValue String getCode()`, `record Plate(@JsonValue String text)`: that is all that is written of an object. */
export function writerOfBean(owner: TypeCode): Writer | undefined {
  const value = owner.sort === 'enum' ? undefined : (valueIn(owner) ?? fieldIn(owner))
  return value && { method: value.name, mayBeField: true }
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
export function choiceOfBean(
  { name, value }: Field,
  owner: TypeCode,
  spelling?: string,
): string | number | undefined {
  const writer = spelling === 'text' ? owner.methods.find((one) => one.name === 'toString') : undefined
  const method = valueIn(owner) ?? writer
  const field = fieldIn(owner)
  if (!method && !field) {
    const names = owner.fields.flatMap((one) => (one.fixed && one.value?.is === 'list' ? one.name : []))
    return spelling === 'index' ? names.indexOf(name) : spelling ? respelled(name, spelling) : name
  }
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
    : (valueIn(owner)?.returns ?? fieldIn(owner)?.type)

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

/** Jackson asks the object itself for its getters, whatever a field or a method calls it. */
export const isWrittenAsOwn = (owner: TypeCode, { language }: Habits): boolean =>
  (owner.abstract === true || owner.sort === 'interface') &&
  !language?.startsWith('jaxb') &&
  !markOf(owner, 'JsonTypeInfo', 'JsonSerialize') &&
  !valueIn(owner)

/** `@JsonTypeName("van") class Van`, where the type above it gives it no other name. */
export const kindNamed = (kind: TypeCode): string =>
  textArgument(markOf(kind, 'JsonTypeName'), 'value') ?? kind.name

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
