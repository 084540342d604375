/*
 * Supplies the rules by which Rust types, fields and enum variants become JSON Schema, mainly from
 * their attributes and from the text of handwritten serializers. Attribute lookups go through one
 * helper that answers with a text for `name = "…"`, `true` for a bare word and `undefined`
 * otherwise, so the rules can chain spellings with `??` in order of precedence. Type-level rules
 * settle whether a whole type is written as another; field and variant rules then settle names,
 * presence and replacement schemas. Nothing here keeps state: the rules work on the marks and
 * fields handed in.
 */
import type { JsonObject } from '../../base/record'
import { type Argument, type Field, type Mark, named, type TypeCode } from '../code'
import {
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
  namedArgument,
  plain,
  respelled,
  string,
} from './basics'
import type { TypeRules } from './rules'

/** What `#[serde(…)]`, or a mark that says the same of forms, says under this name. */
function serde(of: { marks: readonly Mark[] }, name: string, by = 'serde'): string | true | undefined {
  // Attributes may be split over several marks, so the search goes on until one answers, and the
  // first answer wins.
  for (const mark of of.marks) {
    if (mark.name !== by) continue
    const value = plain(namedArgument(mark.args, name))
    if (typeof value === 'string') return value
    // `rename_all(serialize = "camelCase", deserialize = "snake_case")`
    const both = mark.args.flatMap(({ value: one }) =>
      one.is === 'call' && one.to.is === 'name' && one.to.name === name ? [one.args] : [],
    )[0]
    // Only the `serialize` half counts. `rename(deserialize = "a")` alone gives no text here and
    // isn't a bare word either, so the search moves on to the next mark.
    const written = both && plain(namedArgument(both, 'serialize'))
    if (typeof written === 'string') return written
    if (mark.args.some((one) => !one.name && one.value.is === 'name' && one.value.name === name)) return true
  }
  return undefined
}

/** `#[validate(length(min = 1), email)]` */
function validated(field: Field): JsonObject {
  const found: JsonObject = {}
  for (const { args } of field.marks.filter(({ name }) => name === 'validate')) {
    for (const { value } of args) {
      const name =
        value.is === 'name' ? value.name : value.is === 'call' && value.to.is === 'name' ? value.to.name : ''
      const limit = (of: string) => (value.is === 'call' ? plain(namedArgument(value.args, of)) : undefined)
      const said: JsonObject =
        name === 'length'
          ? { minLength: limit('min'), maxLength: limit('max') }
          : name === 'range'
            ? { minimum: limit('min'), maximum: limit('max') }
            : name === 'email'
              ? { format: 'email' }
              : name === 'url'
                ? { format: 'uri' }
                : {}
      // Limits that weren't written are dropped: `length(min = 1)` adds `minLength` and no
      // `maxLength`. A later validator replaces an earlier one that sets the same key.
      for (const [key, one] of Object.entries(said)) if (one !== undefined) found[key] = one
    }
  }
  return found
}

const nameOf = (field: Field, style: string | true | undefined) => {
  // A name given to the field itself beats the style of its owner and is taken as written, without
  // respelling.
  const own =
    serde(field, 'rename') ??
    serde(field, 'rename', 'multipart') ??
    serde(field, 'value', 'field') ??
    serde(field, 'name', 'field')
  if (typeof own === 'string') return own
  // `r#type` is only Rust's way to use a keyword as a name; the prefix isn't part of it.
  const name = field.name.replace(/^r#/, '')
  return typeof style === 'string' ? respelled(name, style) : name
}

const renamed = (name: string): Argument => ({ name: 'rename', value: { is: 'text', value: name } })

/**
 * Plain paths only: `Vec<String>` has characters outside the pattern and gives `undefined`, since
 * the text isn't parsed as a type here.
 */
const typeNamed = (name: string | true | undefined) =>
  typeof name === 'string' && /^[\w:]+$/.test(name) ? named(name) : undefined

/** `serializer.serialize_str(&self.name())` */
function serialized(source: string): JsonObject | undefined {
  // A set, so that branches which agree count once: `serialize_i32` and `serialize_u64` are both
  // `whole`. Kinds without a case of their own, such as `struct`, stay as they are and find no
  // schema in `written`.
  const kinds = new Set(
    Array.from(
      source.matchAll(/\b(?:serialize|collect)_(\w+)\(|\bto_string\(\)\s*\.(serialize)\(/g),
      ([, kind, text]) =>
        text || kind === 'str'
          ? 'text'
          : /^[iu]\d+$/.test(kind!)
            ? 'whole'
            : /^f\d+$/.test(kind!)
              ? 'number'
              : kind,
    ),
  )
  // With two different kinds, such as `text` and `whole`, no single schema holds, so the result is
  // `undefined`, as it is when nothing matched.
  const [only = '', another] = kinds
  return another === undefined ? written[only] : undefined
}
const written: Record<string, JsonObject> = { text: string, whole: int64, number: double, bool: boolean }

/**
 * `#[serde(with = "chrono::serde::ts_seconds")]` and `#[serde_as(as = "Option<DisplayFromStr>")]`: a field that is
 * written in another way than its type.
 */
function writtenWith(field: Field): JsonObject | undefined {
  const by = serde(field, 'with') ?? serde(field, 'serialize_with') ?? serde(field, 'as', 'serde_as')
  // These say nothing of another format, so the declared type of the field stands.
  if (typeof by !== 'string' || /untagged|double_option/.test(by)) return undefined
  // The first match decides. An unknown module ends in `{}` rather than `undefined`: the declared
  // type no longer tells what is written, and `{}` is truthy, so `property` still puts it in that
  // type's place.
  const one = /\bts_(?:\w+)?seconds|\btimestamp\b/.test(by)
    ? int64
    : /\b(?:rfc3339|iso8601|rfc2822)\b/i.test(by)
      ? format('date-time')
      : /\bfloat/.test(by)
        ? double
        : /\b(?:DisplayFromStr|StringWithSeparator|\w*hex|\w*base64\w*|humantime_serde|\w*regex|\w*(?:string|str))\b/.test(
              by,
            )
          ? string
          : {}
  const isOption = field.type?.is === 'named' && field.type.name === 'Option'
  // The replacement hides the `Option`, so null is added back here. `{}` has no `type` and allows
  // null already.
  return isOption && one.type ? { ...one, type: [one.type, 'null'] } : one
}

/** `enum Code { Ok = 0, NotFound = -2, Gone }`: who says nothing counts on. */
function numberOf(field: Field, fields: readonly Field[]): number {
  // Found by identity, so `field` must be one of the very objects in `fields`.
  const at = fields.indexOf(field)
  const from = fields.findLastIndex(({ value }, index) => index <= at && value !== undefined)
  // In the example above, `Gone` is at 2 and the last written value at 1: 2 - 1 + -2 = -1. Where
  // no value is written, `from` is -1, and the result is simply the position.
  return at - Math.max(from, 0) + Number(plain(fields[from]?.value) ?? 0)
}

/**
 * Kept as JSON text so that the patterns can look for a derived name, with or without its path,
 * between quotes.
 */
const derivesOf = ({ marks }: { marks: readonly Mark[] }) =>
  JSON.stringify(marks.filter(({ name }) => name === 'derive'))

/**
 * The closing quote matters: without it, `FromFormField` would match as well.
 */
const ofForm = /"(?:\w+::)*FromForm"/

const ofParts = /"(?:\w+::)*(?:MultipartForm|TryFromMultipart)"/

/** Forms of Rocket leave out what isn't ticked, and lists without items. */
function isFormWithout(field: Field, owner: TypeCode): boolean {
  const name = field.type?.is === 'named' ? field.type.name : ''
  // Multipart is asked first, so a type that derives both kinds of form follows this rule, where
  // only a `Vec` may be missing.
  if (ofParts.test(derivesOf(owner))) return name === 'Vec'
  if (!ofForm.test(derivesOf(owner))) return false
  const hasDefault = field.marks.some(({ args }) =>
    args.some((one) => /^default(?:_with)?$/.test(one.name ?? '')),
  )
  return hasDefault || /^(?:bool|Vec|HashMap|BTreeMap)$/.test(name)
}

const duration: JsonObject = {
  type: 'object',
  properties: { secs: integer, nanos: integer },
  required: ['secs', 'nanos'],
}

const writes = { method: 'serialize', says: serialized }

export const rustTypes: TypeRules = {
  writer(owner) {
    // What a type reads by itself may look like anything.
    const isOwn = !/"(?:\w+::)*(?:Des|S)erialize"/.test(derivesOf(owner))
    // A type that derives neither trait may have both methods written by hand, so its
    // `deserialize` is looked at too, and marks it as open.
    return isOwn ? [writes, { method: 'deserialize', isOpen: true }] : writes
  },
  writtenAs(owner) {
    // Of serde_with: `#[derive(DeserializeFromStr, SerializeDisplay)]`
    if (/"(?:\w+::)*(?:DeserializeFromStr|SerializeDisplay)"/.test(derivesOf(owner))) return named('String')
    // A transparent struct is written as its one real field. Skipped ones, such as a
    // `PhantomData`, must go first, or they could be taken for it.
    const held = serde(owner, 'transparent') ? owner.fields.filter((one) => !serde(one, 'skip')) : []
    return typeNamed(serde(owner, 'into') ?? serde(owner, 'from')) ?? held[0]?.type
  },
  // `QueryResult<Order>`, `sqlx::Result<Order>`, `io::Result<Order>`
  alike: (name) => (name.endsWith('Result') ? 'Result' : undefined),
  basics: {
    ...each('String str char Cow PathBuf SecretString secrecy.SecretString', string),
    ...each('TempFile rocket.fs.TempFile actix_multipart.form.tempfile.TempFile', binary),
    bool: boolean,
    '()': { type: 'null' },
    '[u8]': { type: 'array', items: int32 },
    ...each('i8 i16 i32 u8 u16 u32 NonZeroU8 NonZeroU16 NonZeroU32 NonZeroI32', int32),
    ...each('i64 u64 i128 u128 NonZeroU64 NonZeroI64', int64),
    ...each('isize usize NonZeroUsize', integer),
    f32: float,
    f64: double,
    ...each('Uuid uuid.Uuid', format('uuid')),
    ...each('Url Uri url.Url http.Uri', format('uri')),
    ...each('IpAddr Ipv4Addr Ipv6Addr SocketAddr', string),
    ...each('std.time.Duration', duration),
    ...each('NaiveDate chrono.NaiveDate', format('date')),
    ...each('NaiveTime chrono.NaiveTime', format('time')),
    ...each(
      'NaiveDateTime DateTime OffsetDateTime chrono.NaiveDateTime chrono.DateTime time.OffsetDateTime',
      format('date-time'),
    ),
    ...each('Value serde_json.Value RawValue', anything),
    ...each('Decimal rust_decimal.Decimal Thing ObjectId', string),
  },
  holds: {
    ...each(
      'Box Arc Rc Cow Mutex RwLock RefCell OnceLock OnceCell Json Result Form Path Query State Extension Created Valid web.Json web.Path web.Query web.Form web.Data axum.Json axum.extract.Json axum.extract.Path axum.extract.Query axum.extract.State axum.Form axum.extract.Form axum.Extension rocket.serde.json.Json Text actix_multipart.form.text.Text rocket.form.Form rocket.State rocket.response.status.Created Secret SecretBox secrecy.Secret secrecy.SecretBox',
      'itself',
    ),
    ...each('Vec HashSet BTreeSet VecDeque std.collections.HashSet std.collections.BTreeSet', 'list'),
    ...each('HashMap BTreeMap std.collections.HashMap std.collections.BTreeMap', 'map'),
    Option: 'nullable',
  },
  property(field, owner) {
    if (serde(field, 'skip')) return undefined
    const isOption = field.type?.is === 'named' && field.type.name === 'Option'
    const instead = writtenWith(field)
    const leftOut = serde(field, 'skip_serializing_if')
    // Whether a sender must provide the field, which is a separate question from whether it
    // appears in what is written.
    const isAsked =
      !isOption && !serde(field, 'default') && !serde(owner, 'default') && !isFormWithout(field, owner)
    // A plain `Option<String>` is written even when it is null, so it is `required` but also
    // `isGiven`: a sender may omit it. With `skip_serializing_if` both are false; for a `String`
    // without a default, only `required` is true.
    return {
      name: nameOf(field, serde(owner, 'rename_all')),
      required: !leftOut,
      isGiven: !leftOut && !isAsked,
      // A form has no word for nothing either.
      ...(isOption && (leftOut || ofForm.test(derivesOf(owner))) && { omits: 'null' }),
      isFlat: Boolean(serde(field, 'flatten')),
      ...(instead && { instead }),
      schema: {
        ...described(field.doc),
        ...validated(field),
        ...(serde(field, 'skip_serializing') && { writeOnly: true }),
        ...(serde(field, 'skip_deserializing') && { readOnly: true }),
      },
    }
  },
  choice(field, owner) {
    if (serde(field, 'skip')) return undefined
    const isNumber = owner.marks.some((mark) => JSON.stringify(mark).includes('Serialize_repr'))
    // `numberOf` gets all the variants, skipped ones included, because those still move the count
    // on.
    return isNumber ? numberOf(field, owner.fields) : nameOf(field, serde(owner, 'rename_all'))
  },
  held(field, owner) {
    // The variant's own style goes before the one that the enum sets for the fields of all
    // variants.
    const style = serde(field, 'rename_all') ?? serde(owner, 'rename_all_fields')
    if (typeof style !== 'string' || field.type?.is !== 'object') return field.type
    // The resolved name is added as a `rename` mark to a copy, so `property` later reads it before
    // any style of the owner. A field's own `rename` stands earlier in the list and still wins.
    const named = (one: Field): Field => ({
      ...one,
      marks: [...one.marks, { name: 'serde', args: [renamed(nameOf(one, style))], line: 0 }],
    })
    return { ...field.type, fields: field.type.fields.map(named) }
  },
  tagged: (owner) => {
    const [tag, content] = [serde(owner, 'tag'), serde(owner, 'content')]
    // A `tag` alone puts the variant's name among its fields; with `content`, the two stand side
    // by side. With neither, and not bare, serde's default applies: the variant's name is the key
    // that holds its content.
    return {
      isBare: serde(owner, 'untagged') === true,
      ...(typeof tag === 'string' && { tag }),
      ...(typeof content === 'string' && { content }),
    }
  },
}
