/*
 * Works out, for Go programs, what JSON schema a type has: how a field is called, whether it has
 * to be there, which limits hold for it, and what types of well-known packages are written as. The
 * rules are gathered in one table, whose entry for a single field asks for the name first and
 * stops if there is none, then joins need and limits. Both of these are read from the same list of
 * checks, so a change in how tags are split reaches both. Nothing is kept between calls.
 */
import type { JsonObject } from '../../base/record'
import type { Field } from '../code'
import { allOf, constant, hasHole, shaped, type Value } from '../program/values'
import {
  anyObject,
  anything,
  binary,
  boolean,
  described,
  double,
  each,
  float,
  format,
  int32,
  int64,
  integer,
  markOf,
  number,
  string,
  textArgument,
} from './basics'
import { allWritten } from './given'
import { goResult } from './go-results'
import { fieldSent } from './protobuf'
import type { TypeRules } from './rules'

/** What a field is called in JSON, in a query or a form; undefined for one that is left out. */
export function goName(field: Field, tag: string): { name: string; rest: string[] } | undefined {
  // `json:"id,omitempty"` gives `id` with `omitempty` as rest, and `json:",omitempty"` keeps the
  // name of the field. Only a bare `-` leaves a field out: `-,` has a rest, an empty one, and so
  // names the field `-`.
  const said = textArgument(markOf(field, tag))
  const [name = '', ...rest] = (said ?? '').split(',')
  return name === '-' && rest.length === 0 ? undefined : { name: name || field.name, rest }
}

const checksOf = (field: Field): string[] => {
  // The first tag with a text wins, so `valid` is read only where neither of these two says
  // anything.
  const said = textArgument(markOf(field, 'binding')) ?? textArgument(markOf(field, 'validate'))
  return said === undefined ? checksInWords(field) : said.split(',')
}

/**
 * Names are put in lower case before they are looked up, so the keys here must be in lower case
 * too.
 */
const inWords: Record<string, string> = { minsize: 'min', maxsize: 'max', length: 'len' }

/** `valid:"Required;MaxSize(100)"`, `valid:"required,email"` */
const checksInWords = (field: Field): string[] =>
  (textArgument(markOf(field, 'valid')) ?? '').split(/[;,](?![^(]*\))/).flatMap((one) => {
    // The comma in `Range(1,10)` doesn't split it, but a rule with two arguments doesn't match
    // here either: it becomes an empty name, which no rule knows. `MaxSize(100)` becomes
    // `max=100`.
    const [, name = '', value] = /^\s*(\w+)(?:\(([^,()]*)\))?\s*$/.exec(one) ?? []
    const check = inWords[name.toLowerCase()] ?? name.toLowerCase()
    return value === undefined ? check : `${check}=${value}`
  })

/** An empty value fails these. */
const failsEmpty =
  /^(?:(?:min|gte|len)=0*[1-9]\d*|gt=\d+|email|ur[il]|uuid\d?|ip(?:v[46])?|hostname\w*|fqdn|alpha\w*|numeric|e164|json|jwt|base64\w*|datetime=.+|oneof=[^ ].*)$/

/** `form:"page,default=1"` */
const hasDefault = (field: Field) => /,\s*default[=:]/.test(textArgument(markOf(field, 'form')) ?? '')

/**
 * The checker that refuses requests without this field: Gin has `binding:"required"` checked itself, other programs ask
 * for the check of `validate:"required"`. What is left out is empty, and too short for `gte=1`.
 */
export const neededBy = (field: Field): 'binding' | 'validate' | undefined => {
  const checks = checksOf(field)
  // What follows `dive` is about the items: `dive,required` doesn't ask for the list itself.
  const own = checks.includes('dive') ? checks.slice(0, checks.indexOf('dive')) : checks
  // `omitempty,min=1` lets an empty value pass, so the field may be missing; `min=1` alone
  // doesn't. A plain `required` counts in both cases.
  const mayBeEmpty = own.some((one) => /^omit/.test(one))
  const isNeeded = own.includes('required') || (!mayBeEmpty && own.some((one) => failsEmpty.test(one)))
  if (!isNeeded || hasDefault(field)) return undefined
  // The answer matters to the caller: only `validate` is noted as a group, which requests may or
  // may not be checked for. A field with nothing but a `valid` tag counts as `validate`.
  return markOf(field, 'binding') ? 'binding' : 'validate'
}

const isText = (field: Field) => {
  // A pointer to a text is limited by its length as well.
  const type = field.type?.is === 'nullable' ? field.type.of : field.type
  return type?.is === 'named' && type.name === 'string'
}

const isTexts = ({ type }: Field) =>
  type?.is === 'list' && type.of.is === 'named' && type.of.name === 'string'

export function goLimits(field: Field): JsonObject {
  const found: JsonObject = {}
  const isList = field.type?.is === 'list'
  for (const check of checksOf(field)) {
    const [name, value = ''] = check.split('=')
    // Rules after `dive` are for the items.
    if (name === 'dive') {
      // The checks were split at commas, so they are joined again to find a choice behind `dive`:
      // `dive,oneof=red blue` gives items with the enum `red`, `blue`.
      const choice =
        isTexts(field) && /(?:^|,)dive,(?:[^,]*,)*?oneof=([^,]+)/.exec(checksOf(field).join())?.[1]
      if (choice) found.items = { ...string, enum: choice.split(' ') }
      break
    }
    // An empty value becomes 0 here, not NaN. That is why a missing value is tested as well below:
    // `min` without a number would otherwise set a limit of 0.
    const limit = Number(value)
    // `min=3` is `minLength` for a text, `minItems` for a list and `minimum` for anything else.
    const [least, most] = isText(field)
      ? ['minLength', 'maxLength']
      : isList
        ? ['minItems', 'maxItems']
        : ['minimum', 'maximum']
    // Formats and choices come before the test for a number, since `email` has no value and that
    // of `oneof` is mostly no number: they would be skipped.
    if (name === 'email' || name === 'uuid') found.format = name
    else if (name === 'url' || name === 'uri') found.format = 'uri'
    else if (name === 'oneof' && !isList)
      found.enum = isText(field) ? value.split(' ') : value.split(' ').map(Number)
    else if (Number.isNaN(limit) || !value) continue
    else if (name === 'min' || name === 'gte') found[least!] = limit
    else if (name === 'max' || name === 'lte') found[most!] = limit
    else if (name === 'gt') found.exclusiveMinimum = limit
    else if (name === 'lt') found.exclusiveMaximum = limit
    else if (name === 'len') Object.assign(found, { [least!]: limit, [most!]: limit })
  }
  return found
}

/**
 * Expects a schema with a single `type`; all else, such as a format, stays as it is.
 */
const orNone = ({ type, ...rest }: JsonObject): JsonObject => ({ type: [type, 'null'], ...rest })

/** What is written with all of its fields, none of which a request has to bring. */
export const struct = (properties: Record<string, JsonObject>): JsonObject =>
  allWritten({ type: 'object', properties })

/** The types of `database/sql` don't write themselves: `{"String": "blue", "Valid": true}`. */
const orValid = (name: string, schema: JsonObject) => struct({ [name]: schema, Valid: boolean })

/** `return json.Marshal(…)`, `return []byte(`"open"`), nil` */
function marshalled(value: Value): Value | undefined {
  // `MarshalJSON` returns bytes and an error: of such a list only the first item counts.
  const written = allOf(value).flatMap((one) => allOf(one.is === 'list' ? one.items[0] : one))
  const texts = written.flatMap((one) =>
    one.is === 'text' ? (/^"([^"\u0001]*)"$/.exec(one.text)?.[1] ?? []) : [],
  )
  // Undefined stands for something that can't be read as JSON, and a single one makes the whole
  // result undefined. A returned `nil`, as beside an error, adds nothing.
  const said = written.flatMap((one): (Value | undefined)[] => {
    if (one.is === 'outside' && one.path === 'json.text') return [one.data as Value]
    if (one.is === 'constant' && one.value === null) return []
    if (one.is !== 'text') return [undefined]
    // Unlike `nil`, the text `null` is really written, so it is a choice of its own.
    if (one.text === 'null') return [constant(null)]
    // `[]byte(`"` + key + `"`)` is any text.
    return one.text.startsWith('"') ? (hasHole(one.text) ? [shaped(string)] : []) : [undefined]
  })
  // Fixed texts become one enum: `"open"` in one branch and `"closed"` in another give both, each
  // once.
  const choice = texts.length > 0 ? [shaped({ ...string, enum: [...new Set(texts)] })] : []
  const all = [...choice, ...said]
  return all.length > 0 && !all.includes(undefined) ? { is: 'either', of: all as Value[] } : undefined
}

/** The same by its words: `return []byte(strconv.Itoa(int(k))), nil` */
function marshalledAs(source: string): JsonObject | undefined {
  if (/\bstrconv\.(?:Itoa|(?:Format|Append)(?:Int|Uint))\(|Sprintf\("%d"/.test(source))
    return /`null`|"null"/.test(source) ? orNone(integer) : integer
  // Has to come before the test for texts, as `.Format(` is found there too and would make a date
  // a plain string.
  if (/\btime\.Time\(|Time(?:\(\))?\.MarshalJSON\(|RFC3339/.test(source)) return format('date-time')
  if (!/\bstrconv\.Quote\(|"\\"|`"%|\.(?:String|Format)\(/.test(source)) return undefined
  return /`null`|"null"/.test(source) ? orNone(string) : string
}

const address = struct({ Name: string, Address: string })
const network = struct({ IP: string, Mask: format('byte') })
const objectIdentifier = { type: 'array', items: integer }
/**
 * An answer has all four, but a request has to bring none of them.
 */
const row = struct({
  ID: integer,
  CreatedAt: format('date-time'),
  UpdatedAt: format('date-time'),
  DeletedAt: orNone(format('date-time')),
})

export const goTypes: TypeRules = {
  gives: goResult,
  writer: [
    { method: 'MarshalJSON', gives: marshalled, says: marshalledAs },
    { method: 'MarshalText', says: () => string },
  ],
  basics: {
    string,
    // What is written of it are its fields, which mostly are hidden.
    error: { type: 'object' },
    bool: boolean,
    ...each('int uint uintptr', integer),
    ...each('int8 int16 int32 uint8 uint16 uint32 rune', int32),
    ...each('int64 uint64', int64),
    float32: float,
    float64: double,
    ...each('[]byte', format('byte')),
    byte: int32,
    'time.Time': format('date-time'),
    'time.Duration': int64,
    ...each('uuid.UUID', format('uuid')),
    ...each('primitive.ObjectID bson.ObjectID decimal.Decimal', string),
    ...each('gin.H echo.Map fiber.Map', anyObject),
    'multipart.FileHeader': binary,
    'sql.NullString': orValid('String', string),
    'sql.NullInt16': orValid('Int16', int32),
    'sql.NullInt32': orValid('Int32', int32),
    'sql.NullInt64': orValid('Int64', int64),
    'sql.NullFloat64': orValid('Float64', double),
    'sql.NullBool': orValid('Bool', boolean),
    ...each('sql.NullTime pq.NullTime', orValid('Time', format('date-time'))),
    ...each('null.String zero.String pgtype.Text', orNone(string)),
    ...each('null.Int null.Int64 null.Int32 null.Uint pgtype.Int2 pgtype.Int4 pgtype.Int8', orNone(integer)),
    ...each('null.Float null.Float64 null.Float32 pgtype.Float4 pgtype.Float8', orNone(double)),
    ...each('null.Bool pgtype.Bool', orNone(boolean)),
    ...each('null.Time pgtype.Timestamptz pgtype.Timestamp', orNone(format('date-time'))),
    'pgtype.Date': orNone(format('date')),
    'pgtype.UUID': orNone(format('uuid')),
    ...each('json.RawMessage types.JSONText datatypes.JSON null.JSON', anything),
    ...each('pq.StringArray', { type: 'array', items: string }),
    ...each('pq.Int64Array pq.Int32Array', { type: 'array', items: integer }),
    'gorm.Model': row,
    'mail.Address': address,
    'net.IPNet': network,
    'asn1.ObjectIdentifier': objectIdentifier,
    'pkix.Extension': struct({ Id: objectIdentifier, Critical: boolean, Value: format('byte') }),
    ...each(
      'net.IP netip.Addr netip.Prefix netip.AddrPort template.HTML ulid.ULID xid.ID semver.Version language.Tag',
      string,
    ),
    ...each('json.Number', number),
    ...each('big.Int time.Month time.Weekday os.FileMode fs.FileMode', integer),
    ...each('http.Header url.Values', {
      type: 'object',
      additionalProperties: { type: 'array', items: string },
    }),
    ...each('bson.M datatypes.JSONMap', anyObject),
    ...each('uuid.NullUUID', orNone(format('uuid'))),
    'gorm.DeletedAt': { type: ['string', 'null'], format: 'date-time' },
  },
  holds: {},
  // Fields pass through `fieldSent` only where the program has messages.
  written: ({ fields }, { hasMessages }) => (hasMessages ? fields.flatMap(fieldSent) : fields),
  property(field) {
    // Fields that are read from the path, the query or headers have a tag for that.
    const isApart = markOf(field, 'param', 'params', 'uri', 'query', 'header') && !markOf(field, 'json')
    const called = field.hidden || isApart ? undefined : goName(field, 'json')
    if (!called) return undefined
    // A pointer to nothing is written as null, and `omitempty` leaves out no struct.
    const isTime = field.type?.is === 'named' && field.type.name === 'time.Time'
    // `omitempty` on a `time.Time` changes nothing, but on a pointer to one it does, since that
    // type is no longer the named one. `omitzero` leaves out both.
    const isWritten = !called.rest.some((one) => one === 'omitzero' || (one === 'omitempty' && !isTime))
    const by = neededBy(field)
    // With `json:"name"` alone, answers have the field and requests needn't bring it. With
    // `binding:"required"` it is asked of both, even beside `omitempty`. With `omitempty` alone it
    // is required of neither. In the schema, limits are spread last and so win over what stands
    // before them.
    return {
      name: called.name,
      required: isWritten || by !== undefined,
      isGiven: isWritten && !by,
      isFlat: called.rest.includes('inline'),
      ...(by && { refusesNull: true }),
      ...(!isWritten && { omits: 'null' }),
      ...(by === 'validate' && { groups: [by] }),
      schema: { ...(called.rest.includes('string') && string), ...described(field.doc), ...goLimits(field) },
    }
  },
  choice: ({ value }) => (value?.is === 'text' ? value.value : undefined),
}
