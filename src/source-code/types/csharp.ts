import type { JsonObject } from '../../base/record'
import type { Mark } from '../code'
import {
  anyObject,
  argumentOf,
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
  string,
  textArgument,
} from './basics'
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
    TimeSpan: string,
    Guid: format('uuid'),
    Uri: format('uri'),
    ...each('IFormFile Stream', binary),
    ...each('object JsonElement JsonDocument JsonObject', anyObject),
  },
  holds: {
    ...each('Task ValueTask ActionResult Ok Created CreatedAtRoute Accepted Nullable JsonResult', 'itself'),
    ...each(
      'List IList IEnumerable ICollection IReadOnlyList IReadOnlyCollection HashSet ISet IAsyncEnumerable IQueryable Collection IFormFileCollection DbSet',
      'list',
    ),
    ...each('Dictionary IDictionary IReadOnlyDictionary', 'map'),
  },
  property(field) {
    if (field.fixed || field.hidden || markOf(field, 'JsonIgnore')) return undefined
    const isGiven = field.marks.some(({ name }) => name === 'Required' || name === 'required')
    return {
      name: textArgument(markOf(field, 'JsonPropertyName', 'JsonProperty')) ?? csharpName(field.name),
      required: isGiven,
      schema: { ...described(field.doc), ...limits(field, known) },
    }
  },
  choice: (field, owner) => {
    const value = plain(field.value)
    const asText =
      markOf(owner, 'JsonConverter') &&
      /StringEnum/.test(JSON.stringify(argumentOf(markOf(owner, 'JsonConverter'))))
    return asText || typeof value !== 'number' ? respelled(field.name, '') : value
  },
}
