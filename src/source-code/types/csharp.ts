import type { JsonObject } from '../../base/record'
import type { Field, Mark } from '../code'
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
import type { TypeRules } from './rules'

const first = (mark: Mark) => plain(mark.args[0]?.value)

const known: Record<string, (mark: Mark) => JsonObject | undefined> = {
  EmailAddress: () => ({ format: 'email' }),
  Url: () => ({ format: 'uri' }),
  MinLength: (mark) => ({ minLength: first(mark) }),
  MaxLength: (mark) => ({ maxLength: first(mark) }),
  StringLength: (mark) => ({
    maxLength: first(mark),
    minLength: plain(namedArgument(mark.args, 'MinimumLength')),
  }),
  Range: (mark) => ({ minimum: first(mark), maximum: plain(mark.args[1]?.value) }),
  RegularExpression: (mark) => ({ pattern: first(mark) }),
}

/** JSON starts a name with a small letter. */
export const csharpName = (name: string): string =>
  name.replace(/^[A-Z]+(?=[A-Z][a-z]|[^A-Za-z]|$)|^[A-Z]/, (start) => start.toLowerCase())

/**
 * `[JsonConverter(typeof(JsonStringEnumConverter))]`, or the same where a program says how it writes JSON: how the
 * names of choices are spelled.
 */
export const choicesAsText = (source: string): string | undefined => {
  if (!/StringEnumConverter/.test(source)) return undefined
  return /StringEnumConverter\W+(?:JsonNamingPolicy\W+)?CamelCase|CamelCaseText/.test(source)
    ? 'camelCase'
    : ''
}

const converted = (of: { marks: readonly Mark[] }) =>
  choicesAsText(JSON.stringify(markOf(of, 'JsonConverter')?.args ?? ''))

/** `[JsonIgnore(Condition = JsonIgnoreCondition.WhenWritingNull)]` leaves out what is empty, and no more. */
function isIgnored(field: Field): boolean {
  const ignores = markOf(field, 'JsonIgnore')
  const when = ignores && namedArgument(ignores.args, 'Condition')
  return ignores !== undefined && (when?.is !== 'member' || when.name === 'Always')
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
const failure = typed({ ...reason, reasons: { type: 'array', items: typed(reason) } })

/** What ASP.NET keeps of the people who sign in. */
const accounts: Record<string, JsonObject> = {
  IdentityUser: typed({
    ...each('id userName normalizedUserName email normalizedEmail', string),
    emailConfirmed: boolean,
    ...each('passwordHash securityStamp concurrencyStamp phoneNumber', string),
    ...each('phoneNumberConfirmed twoFactorEnabled', boolean),
    lockoutEnd: format('date-time'),
    lockoutEnabled: boolean,
    accessFailedCount: int32,
  }),
  IdentityRole: typed(each('id name normalizedName concurrencyStamp', string)),
  IdentityUserRole: typed(each('userId roleId', string)),
  IdentityResult: typed({
    succeeded: boolean,
    errors: { type: 'array', items: typed(each('code description', string)) },
  }),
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
    ...each('IFormFile Stream', binary),
    ...each('JsonObject ExpandoObject JObject', anyObject),
    ...accounts,
    SelectListItem: choice,
    ...each('IReason ISuccess', reasons),
    IError: failure,
    JsonPatchDocument: { type: 'array', items: patch },
    ...each('SelectList MultiSelectList', { type: 'array', items: choice }),
    ...each('object JsonElement JsonDocument JsonNode', someObject),
  },
  choices: {
    DayOfWeek: 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' '),
    LogLevel: 'Trace Debug Information Warning Error Critical None'.split(' '),
  },
  holds: {
    ...each('Task ValueTask ActionResult Ok Created CreatedAtRoute Accepted Nullable JsonResult', 'itself'),
    ...each(
      'List IList IEnumerable ICollection IReadOnlyList IReadOnlyCollection HashSet ISet IAsyncEnumerable IQueryable Collection IFormFileCollection DbSet ReadOnlyCollection ObservableCollection SortedSet IReadOnlySet Queue Stack ImmutableList ImmutableArray IImmutableList ImmutableHashSet IImmutableSet ImmutableSortedSet FrozenSet SortedSet LinkedList',
      'list',
    ),
    ...each(
      'Dictionary IDictionary IReadOnlyDictionary ReadOnlyDictionary SortedDictionary ConcurrentDictionary ImmutableDictionary IImmutableDictionary ImmutableSortedDictionary FrozenDictionary',
      'map',
    ),
  },
  property(field) {
    // `[JsonExtensionData] Dictionary<…> More`: what is in there stands beside the others.
    const isRest = markOf(field, 'JsonExtensionData') !== undefined
    if (field.fixed || field.hidden || isRest || isIgnored(field)) return undefined
    const isGiven = field.marks.some(({ name }) => name === 'Required' || name === 'required')
    return {
      name: textArgument(markOf(field, 'JsonPropertyName', 'JsonProperty')) ?? csharpName(field.name),
      required: isGiven,
      choices: converted(field),
      by: converterOf(field),
      schema: { ...described(field.doc), ...limits(field, known) },
    }
  },
  converter: (owner, added) => converterOf(owner) ?? addedFor(owner, added()) ?? textOf(owner),
  usual: csharpName,
  choice: (field, owner, habits) => {
    const spelling = converted(owner) ?? habits.choices
    if (spelling === undefined) return plain(field.value) as number
    return (
      textArgument(markOf(field, 'EnumMember', 'JsonStringEnumMemberName'), 'Value') ??
      respelled(field.name, spelling)
    )
  },
}
