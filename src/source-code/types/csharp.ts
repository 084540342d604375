/*
 * Tells how C# types turn into JSON Schema, as System.Text.Json or Newtonsoft's package would
 * write them. The rules meet in one table, which says what known types are written as, which
 * generic types are lists, maps or mere wrappers, and how properties and choices are read. The
 * functions above it each answer one question from the attributes, some by walking the parsed
 * arguments and some by searching their JSON text with a pattern. What holds for a whole program
 * comes in as habits. Choosing the fields of a type also changes their marks, and reading a
 * property relies on the marks that were added or dropped there.
 */
import { type JsonObject, recordOf } from '../../base/record'
import { type Field, type Mark, named, type TypeCode } from '../code'
import {
  anyObject,
  binary,
  boolean,
  described,
  double,
  each,
  float,
  format,
  int32,
  int64,
  limits,
  markOf,
  namedArgument,
  plain,
  respelled,
  someObject,
  string,
  textArgument,
} from './basics'
import { addedFor, converterOf, textOf } from './csharp-converters'
import { withGiven } from './given'
import type { Habits, Kinds, TypeRules } from './rules'

const first = (mark: Mark) => plain(mark.args[0]?.value)

/**
 * Keyed by the name of the attribute; what an entry returns becomes part of the property's schema.
 * Limits of length that depend on the type are not here but in `lengths`.
 */
const known: Record<string, (mark: Mark) => JsonObject | undefined> = {
  EmailAddress: () => ({ format: 'email' }),
  Url: () => ({ format: 'uri' }),
  // The longest length is the first argument, the shortest a named one: `[StringLength(50,
  // MinimumLength = 2)]` gives `maxLength` 50 and `minLength` 2.
  StringLength: (mark) => ({
    maxLength: first(mark),
    minLength: plain(namedArgument(mark.args, 'MinimumLength')),
  }),
  Range: (mark) => ({ minimum: first(mark), maximum: plain(mark.args[1]?.value) }),
  RegularExpression: (mark) => ({ pattern: first(mark) }),
}

/** `[MinLength(1)] List<string> Names` asks for one name, whatever its length. */
function lengths(field: Field): JsonObject {
  // A nullable list is still counted by its items, so the wrapper comes off first.
  const type = field.type?.is === 'nullable' ? field.type.of : field.type
  // The table knows bare names, so a namespace is cut: `System.Collections.Generic.List` is looked
  // up as `List` and gives `list`. A type that isn't a named one answers by its own kind.
  const held = type?.is === 'named' ? csharpTypes.holds[type.name.replace(/^.*\./, '')] : type?.is
  // These endings complete the keywords below: `[MinLength(1)]` becomes `minItems` on a list,
  // `minProperties` on a map and `minLength` on all else.
  const of = held === 'list' ? 'Items' : held === 'map' ? 'Properties' : 'Length'
  return limits(field, {
    MinLength: (mark) => ({ [`min${of}`]: first(mark) }),
    MaxLength: (mark) => ({ [`max${of}`]: first(mark) }),
  })
}

/** JSON starts a name with a small letter. */
export const csharpName = (name: string): string =>
  name.replace(/^[A-Z]+(?=[A-Z][a-z]|[^A-Za-z]|$)|^[A-Z]/, (start) => start.toLowerCase())

/**
 * `[JsonConverter(typeof(JsonStringEnumConverter))]`, or the same where a program says how it writes JSON: how the
 * names of choices are spelled.
 */
export const choicesAsText = (source: string): string | undefined => {
  // Three answers: undefined means that choices are written as numbers, an empty text that they
  // are written by name with no policy found, and `camelCase` that they are respelled. Callers
  // must compare with undefined, as the empty text is falsy, too.
  if (!/StringEnum(?:Member)?Converter/.test(source)) return undefined
  return /StringEnum(?:Member)?Converter\W+(?:JsonNamingPolicy\W+)?CamelCase|CamelCaseText/.test(source)
    ? 'camelCase'
    : ''
}

/** `[JsonProperty(Required = Required.AllowNull)]` */
const saysRequired = ({ name, args }: Mark, how: RegExp): boolean =>
  name === 'JsonProperty' && how.test(JSON.stringify(namedArgument(args, 'Required') ?? ''))

/** Whether a request is refused without it: `[Compare("Password")]` refuses a missing repetition, too. */
export const isNeeded = (mark: Mark): boolean =>
  /^(?:[Rr]equired|Compare|JsonRequired)$/.test(mark.name) || saysRequired(mark, /"(?:Always|AllowNull)"/)

/** Newtonsoft's package neither reads nor writes a null there. */
const isNeverNull = (mark: Mark): boolean => saysRequired(mark, /"(?:Always|DisallowNull)"/)

/** Whether a request is refused that brings null for it. */
export const refusesNull = (mark: Mark): boolean =>
  /^(?:Required|Compare)$/.test(mark.name) || isNeverNull(mark)

/**
 * The arguments are searched as JSON text, so that one pattern serves for attributes and for
 * source code. Without the attribute the text is an empty pair of quotes, which matches nothing
 * and gives undefined.
 */
const converted = (of: { marks: readonly Mark[] }) =>
  choicesAsText(JSON.stringify(markOf(of, 'JsonConverter')?.args ?? ''))

/** `[JsonIgnore(Condition = JsonIgnoreCondition.WhenWritingNull)]` leaves out what is empty, and no more. */
function isIgnored(field: Field): boolean {
  const ignores = markOf(field, 'JsonIgnore')
  // Without a condition the attribute always applies. With one, only `Always` leaves the property
  // out altogether: `JsonIgnoreCondition.Never` or `WhenWritingNull` keeps it in the schema.
  const when = ignores && namedArgument(ignores.args, 'Condition')
  return ignores !== undefined && (when?.is !== 'member' || when.name === 'Always')
}

/** What isn't written of a property, or of all: null, or also 0 and `false`. */
export function omits(source: string): Habits['omits'] {
  // This is tested first because it covers more: a source that has both settings leaves out nulls
  // as well as other usual values.
  if (/\bWhenWritingDefault\b|DefaultValueHandling\W+(?:DefaultValueHandling\W+)?Ignore/.test(source))
    return 'usual'
  const isNull =
    /\bWhenWritingNull\b|NullValueHandling\W+(?:NullValueHandling\W+)?Ignore|\bIgnoreNullValues\s*=\s*true/
  return isNull.test(source) ? 'null' : undefined
}

/**
 * `[JsonProperty(NullValueHandling = NullValueHandling.Ignore)]`, or the same for all properties of a type:
 * `[JsonObject(ItemNullValueHandling = NullValueHandling.Ignore)]`
 */
function omitsByMark({ marks }: Field): Habits['omits'] {
  const ignores = (mark: string, name: string) => {
    // The search by pattern in `omits` needs `NullValueHandling` and `Ignore` side by side, as in
    // source code. In a parsed attribute other words stand between them, so the member is looked
    // at itself. The prefix also takes in `IgnoreAndPopulate`.
    const said = namedArgument(markOf({ marks }, mark)?.args ?? [], name)
    return said?.is === 'member' && said.name.startsWith('Ignore')
  }
  if (ignores('JsonProperty', 'DefaultValueHandling')) return 'usual'
  // `JsonObject` belongs to a type, not to a property. It is found here only because
  // `fieldsWritten` adds the type's mark to each field.
  const isNull =
    ignores('JsonProperty', 'NullValueHandling') || ignores('JsonObject', 'ItemNullValueHandling')
  return isNull ? 'null' : undefined
}

/** What a page offers in a list. */
const choice: JsonObject = {
  type: 'object',
  properties: {
    text: string,
    value: string,
    selected: boolean,
    disabled: boolean,
    group: { type: 'object', properties: { name: string, disabled: boolean } },
  },
}

/** One change of a JSON Patch. */
const patch: JsonObject = {
  type: 'object',
  properties: { op: string, path: string, from: string, value: someObject },
  required: ['op', 'path'],
}

const typed = (properties: Record<string, JsonObject>): JsonObject => ({ type: 'object', properties })

/** Why something has failed or not, as FluentResults tells it. */
const reason = { message: string, metadata: anyObject }
const reasons = typed(reason)
/**
 * The reasons within an error are described one level deep. They are plain reasons without reasons
 * of their own, which keeps this schema finite.
 */
const failure = typed({ ...reason, reasons: { type: 'array', items: typed(reason) } })

/** Answers have each of these, and requests bring what they like. */
export const allGiven = (properties: Record<string, JsonObject>): JsonObject => ({
  ...typed(properties),
  required: Object.keys(properties),
  ...withGiven(Object.keys(properties)),
})
/**
 * Allows null beside the type: `orNothing('string', 'date-time')` gives the types `string` and
 * `null` with the format `date-time`. Without a format, the key is absent rather than undefined.
 */
export const orNothing = (type: string, format?: string): JsonObject => ({
  type: [type, 'null'],
  ...(format && { format }),
})

/** What tells of errors, where a program answers with it. */
const problem = { ...each('type title detail instance', string), status: int32 }
export const problems: Record<string, JsonObject> = {
  ProblemDetails: typed(problem),
  ...each(
    'ValidationProblemDetails HttpValidationProblemDetails',
    typed({ ...problem, errors: { type: 'object', additionalProperties: { type: 'array', items: string } } }),
  ),
  ModelStateDictionary: { type: 'object', additionalProperties: { type: 'array', items: string } },
  ValidationFailure: typed({
    ...each('propertyName errorMessage errorCode', string),
    attemptedValue: someObject,
    severity: int32,
  }),
}

/** What ASP.NET keeps of the people who sign in. */
const accounts: Record<string, JsonObject> = {
  IdentityUser: allGiven({
    id: string,
    ...each('userName normalizedUserName email normalizedEmail', orNothing('string')),
    emailConfirmed: boolean,
    ...each('passwordHash securityStamp concurrencyStamp phoneNumber', orNothing('string')),
    ...each('phoneNumberConfirmed twoFactorEnabled', boolean),
    lockoutEnd: orNothing('string', 'date-time'),
    lockoutEnabled: boolean,
    accessFailedCount: int32,
  }),
  IdentityRole: allGiven({
    id: string,
    ...each('name normalizedName concurrencyStamp', orNothing('string')),
  }),
  IdentityUserRole: allGiven(each('userId roleId', string)),
  IdentityResult: allGiven({
    succeeded: boolean,
    errors: { type: 'array', items: allGiven(each('code description', string)) },
  }),
}

/**
 * Replaces only the schema of `id`, which must come after the spread to win. For
 * `IdentityUser<long>` the id becomes a 64-bit integer, while the other properties and the list of
 * required ones stay.
 */
const keyedBy = (account: JsonObject, id: JsonObject): JsonObject => ({
  ...account,
  properties: { ...recordOf(account.properties), id },
})

const isPart = /^(?:JsonProperty|DataMember)$/

/**
 * The fields that are written of a type. Newtonsoft's package also takes those without a getter, and of a type that names
 * its parts no others.
 */
function fieldsWritten(
  { fields, methods, marks }: TypeCode,
  { hasAllFields, isNewtonsoft }: Habits,
): Field[] {
  const names = markOf({ marks }, 'JsonObject')
  // Only marked members count if `JsonObject` says `OptIn`, or if there is a `DataContract` and no
  // `JsonObject` at all. A `JsonObject` without `OptIn` thus overrides the `DataContract`.
  const isNamed =
    isNewtonsoft &&
    (JSON.stringify(names?.args ?? '').includes('"OptIn"') || (!names && markOf({ marks }, 'DataContract')))
  const shown = fields.map((field): Field => {
    // A hidden field is shown after all if it is exported and not fixed, and either the program
    // writes all fields or Newtonsoft's package is in use.
    const isShown = field.hidden && field.exported && !field.fixed && (hasAllFields || isNewtonsoft)
    // `public bool ShouldSerializeNote() => IsSold;`
    const asks = methods.some(({ name }) => name === `ShouldSerialize${field.name}`)
    // The comparison with `false` is meant strictly: only where Newtonsoft's package is known not
    // to be used do its marks lose their effect. Where that is undefined, they stay, and the
    // type's `JsonObject` is added for `omitsByMark` to find.
    const marks =
      isNewtonsoft === false
        ? field.marks.filter(({ name }) => !isPart.test(name))
        : [...field.marks, ...(names ? [names] : [])]
    // Leaves a note for `property`, which sees one field and not the methods of its type. The
    // fields are copied, so those of the parsed program stay unchanged.
    const more = isNewtonsoft && asks ? [...marks, { name: sometimes, args: [], line: 0 }] : marks
    return { ...field, marks: more, ...(isShown && { hidden: false }) }
  })
  // Filters at the end, by the marks as they are now. `isNamed` needs Newtonsoft's package, so the
  // marks that it looks for haven't been dropped above.
  return isNamed ? shown.filter((one) => one.marks.some(({ name }) => isPart.test(name))) : shown
}
/**
 * No attribute of C#, but the name of the mark by which `fieldsWritten` tells `property` that a
 * field may be absent from answers.
 */
const sometimes = 'ShouldSerialize'

/** `[JsonExtensionData] Dictionary<string, object> More`: what is in there stands beside the others. */
const isRest = (field: Field) => markOf(field, 'JsonExtensionData') !== undefined

/** `[JsonNumberHandling(JsonNumberHandling.WriteAsString)]` */
const asTexts = (of: { marks: readonly Mark[] }) =>
  JSON.stringify(markOf(of, 'JsonNumberHandling')?.args ?? '').includes('"WriteAsString"')

/** `[JsonDerivedType(typeof(Circle), "circle")]`, above a type of which there is nothing itself */
function kindsOf(owner: TypeCode): Kinds | undefined {
  // Each attribute gives a type and its tag. The tag may be a number, which is turned into text:
  // `[JsonDerivedType(typeof(Circle), 1)]` is named `1`. Without a tag the name stays undefined.
  const of = owner.marks.flatMap(({ name, args: [type, tag] }) =>
    name === 'JsonDerivedType' && type?.value.is === 'type'
      ? [{ type: type.value.type, name: plain(tag?.value)?.toString() }]
      : [],
  )
  const said = namedArgument(markOf(owner, 'JsonPolymorphic')?.args ?? [], 'TypeDiscriminatorPropertyName')
  const isNothing = owner.abstract || owner.sort === 'interface'
  // A base type that can be made itself isn't replaced by its subtypes, so it gives undefined
  // here. `$type` is the name that System.Text.Json uses unless told otherwise.
  return of.length > 0 && isNothing ? { tag: String(plain(said) ?? '$type'), of } : undefined
}

export const csharpTypes: TypeRules = {
  basics: {
    ...each('string String char', string),
    ...each('bool Boolean', boolean),
    ...each('int short byte sbyte ushort uint Int32', int32),
    ...each('long ulong Int64', int64),
    float: float,
    ...each('double decimal Decimal Double', double),
    ...each('byte[]', format('byte')),
    ...each('DateTime DateTimeOffset', format('date-time')),
    DateOnly: format('date'),
    TimeOnly: format('time'),
    ...each('TimeSpan Version', string),
    // Of NodaTime
    ...each('Instant OffsetDateTime ZonedDateTime LocalDateTime', format('date-time')),
    LocalDate: format('date'),
    LocalTime: format('time'),
    Guid: format('uuid'),
    Uri: format('uri'),
    ...each(
      'IFormFile Stream FileResult FileContentResult FileStreamResult PhysicalFileResult VirtualFileResult FileContentHttpResult FileStreamHttpResult PhysicalFileHttpResult VirtualFileHttpResult',
      binary,
    ),
    IFormFileCollection: { type: 'array', items: binary },
    StringValues: { type: 'array', items: string },
    ...each('JsonObject ExpandoObject JObject', anyObject),
    ...accounts,
    ...problems,
    SelectListItem: choice,
    ...each('IReason ISuccess', reasons),
    IError: failure,
    JsonPatchDocument: { type: 'array', items: patch },
    ...each('SelectList MultiSelectList', { type: 'array', items: choice }),
    ...each('object JsonElement JsonDocument JsonNode', someObject),
  },
  // `class Buyer : IdentityUser<long>`
  wraps: Object.fromEntries(
    ['IdentityUser', 'IdentityRole'].map((name) => [name, (id: JsonObject) => keyedBy(accounts[name]!, id)]),
  ),
  choices: {
    DayOfWeek: 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' '),
    // Of NodaTime
    IsoDayOfWeek: 'None Monday Tuesday Wednesday Thursday Friday Saturday Sunday'.split(' '),
    LogLevel: 'Trace Debug Information Warning Error Critical None'.split(' '),
  },
  holds: {
    ...each('Task ValueTask ActionResult Ok Created CreatedAtRoute Accepted Nullable JsonResult', 'itself'),
    ...each(
      'List IList IEnumerable ICollection IReadOnlyList IReadOnlyCollection HashSet ISet IAsyncEnumerable IQueryable Collection DbSet ReadOnlyCollection ObservableCollection SortedSet IReadOnlySet Queue Stack ImmutableList ImmutableArray IImmutableList ImmutableHashSet IImmutableSet ImmutableSortedSet FrozenSet SortedSet LinkedList',
      'list',
    ),
    ...each(
      'Dictionary IDictionary IReadOnlyDictionary ReadOnlyDictionary SortedDictionary ConcurrentDictionary ImmutableDictionary IImmutableDictionary ImmutableSortedDictionary FrozenDictionary',
      'map',
    ),
  },
  property(field) {
    // Extension data is no property by itself; `takesMore` below looks for the same mark and opens
    // the type to further properties instead.
    if (field.fixed || field.hidden || isRest(field) || isIgnored(field)) return undefined
    const isAsked = field.marks.some(isNeeded)
    // The pattern finds conditions such as `WhenWritingNull` in the parsed marks; only if it finds
    // none are Newtonsoft's settings read one by one.
    const omitted = omits(JSON.stringify(field.marks)) ?? omitsByMark(field)
    // A name given by attribute is taken as it is. Otherwise `csharpName` lowers the leading
    // capitals, but not the one that starts the next word: `OrderId` gives `orderId`, `IDNumber`
    // gives `idNumber` and `URL` gives `url`.
    const called = markOf(field, 'JsonPropertyName', 'JsonProperty')
    return {
      name:
        textArgument(called, 'PropertyName') ??
        textArgument(markOf(field, 'DataMember'), 'Name') ??
        csharpName(field.name),
      // Answers have each property, and what a request leaves out keeps its usual value.
      required: markOf(field, sometimes) === undefined,
      isGiven: !isAsked,
      refusesNull: field.marks.some(isNeverNull),
      omits: omitted,
      choices: converted(field),
      by: asTexts(field) ? { type: named('Number'), as: () => string, known: string } : converterOf(field),
      schema: {
        ...described(field.doc),
        ...limits(field, known),
        ...lengths(field),
        // `public string Name => First + Last;`
        ...(field.computed && { readOnly: true }),
      },
    }
  },
  written: fieldsWritten,
  takesMore: ({ fields }) => fields.some(isRest),
  kinds: kindsOf,
  // Of several rights at once, no list could tell.
  chosen: (_, habits) => named(habits.choices === undefined ? 'Int32' : 'string'),
  // The nearest statement wins: the type's own attribute, then a converter that the program adds
  // for all, then a `TypeConverter`. The added ones are asked for only if the first gives nothing.
  converter: (owner, added) => converterOf(owner) ?? addedFor(owner, added()) ?? textOf(owner),
  // `[JsonIgnore] public override string PasswordHash`
  hides: ({ fields }) => fields.filter(isIgnored).map(({ name }) => csharpName(name)),
  usual: csharpName,
  // The type's own attribute goes before the habit of the program. With neither, the result is the
  // number of the choice; with one, an explicit name for the choice goes before its respelled
  // name. Flags give undefined, since a value may combine several.
  choice: (field, owner, habits) => {
    if (markOf(owner, 'Flags')) return undefined
    const spelling = converted(owner) ?? habits.choices
    if (spelling === undefined) return plain(field.value) as number
    return (
      textArgument(markOf(field, 'EnumMember', 'JsonStringEnumMemberName'), 'Value') ??
      respelled(field.name, spelling)
    )
  },
}
