/*
 * Describes how Python classes, above all pydantic models, look as JSON: their fields as
 * properties, the types of these as schemas, and the choices of enumerations. The fields come from
 * `written`, which adds computed ones as fields of their own, and `property` then turns each into
 * a name, flags and a schema, using `pythonLimits` for the arguments of `Field(…)` and its like.
 * Requests and answers can differ, so `isSent` decides which alias counts and whether excluded
 * fields and serializer methods matter. `inheritedBy` asks `property` again to fit the schema of a
 * parent to a model below it.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { Argument, Expression, Field, FunctionCode, Type, TypeCode } from '../code'
import {
  anything,
  binary,
  boolean,
  described,
  each,
  format,
  integer,
  namedArgument,
  number,
  plain,
  respelled,
  someFields,
  string,
} from './basics'
import { withSent } from './given'
import {
  aliasIn,
  describedIn,
  heldAlone,
  isLeftOut,
  readsOtherwise,
  spellingOf,
  takesMore,
  writerOf,
  writerOfAll,
} from './pydantic'
import type { TypeRules } from './rules'

/**
 * Only arguments named here reach the schema. `pythonLimits` swaps `Length` for `Items` where the
 * value is a list, so `min_length=1` becomes `minItems: 1` there.
 */
const limitNames: Record<string, string> = {
  ge: 'minimum',
  gt: 'exclusiveMinimum',
  le: 'maximum',
  lt: 'exclusiveMaximum',
  min_length: 'minLength',
  max_length: 'maxLength',
  pattern: 'pattern',
  regex: 'pattern',
  multiple_of: 'multipleOf',
  description: 'description',
  title: 'title',
  example: 'example',
  default: 'default',
}

/** What `Field(…)`, `Query(…)` and their like say of a value. */
export function pythonLimits(args: readonly Argument[], isMany: boolean): JsonObject {
  const found: JsonObject = {}
  for (const { name, value } of args) {
    // Null is skipped because `None` for such an argument sets no limit, while 0 and false are
    // kept. `Object.hasOwn` keeps argument names from matching what every object inherits.
    const said = plain(value)
    if (name && said !== undefined && said !== null && Object.hasOwn(limitNames, name))
      found[limitNames[name]!.replace('Length', isMany ? 'Items' : 'Length')] = said
  }
  // The first argument without a name is the default: `Query(10, ge=1)` gives `minimum: 1` and
  // `default: 10`.
  const usual = plain(args[0]?.name === undefined ? args[0]?.value : undefined)
  if (usual !== undefined && usual !== null) found.default = usual
  return found
}

/** `list[str] | None` */
const isMany = (type: Type): boolean =>
  type.is === 'nullable' ? isMany(type.of) : type.is === 'list' || pythonTypes.holds[nameOf(type)] === 'list'

/** `...` says that there is no default. */
export const hasDefault = (value: Expression | undefined): boolean => {
  if (!value) return false
  // Any plain value but `...` counts as a default, also `None`, which is an expression like
  // others.
  if (value.is !== 'call') return !(value.is === 'other' && value.parts.length === 0)
  const [first] = value.args
  // `Field(None)` and `Field(default_factory=list)` have a default; `Field(...)` and
  // `Field(max_length=5)` have none.
  const usual = namedArgument(value.args, 'default') ?? (first && !first.name ? first.value : undefined)
  return usual
    ? !(usual.is === 'other' && usual.parts.length === 0)
    : value.args.some(({ name }) => name === 'default_factory')
}

/** `uuid: NotRequired[str]` */
const mayBeMissing = /(?:^|\.)NotRequired$/
const nameOf = (type: Type): string => (type.is === 'named' ? type.name : '')

/**
 * Methods without the mark give an empty list, so that `flatMap` in `written` passes over them.
 * The alias is settled here, since the new field carries no marks or value that `property` could
 * read it from.
 */
function computedField({ name, returns, marks, doc }: FunctionCode): Field[] {
  const mark = marks.find((one) => /(?:^|\.)computed_field$/.test(one.name))
  if (!mark) return []
  const said = namedArgument(mark.args, 'return_type')
  // `@computed_field(return_type=str)`
  const named: Type | undefined = said?.is === 'name' ? { is: 'named', name: said.name, of: [] } : undefined
  // The annotation of the method comes before `return_type`; an argument that is more than a bare
  // name is kept as an expression.
  const type: Type = returns ?? named ?? (said ? { is: 'of-value', value: said } : { is: 'unknown' })
  const alias = namedArgument(mark.args, 'alias')
  return [
    { name: alias?.is === 'text' ? alias.value : name, type, computed: true, marks: [], ...(doc && { doc }) },
  ]
}

/** `note: str | None` is `note: str | None = None`. */
const withoutNeed = (field: Field): Field =>
  field.type?.is === 'nullable' && !field.value ? { ...field, value: { is: 'constant', value: null } } : field

/** A part of a long list, with how many there are and where in it this stands. */
const pageOf = (place: Record<string, JsonObject>) => (of: JsonObject) => {
  // All of these are required: `Page` has `items`, `total`, `page`, `size` and `pages`.
  const properties = { items: { type: 'array', items: of }, total: integer, ...place }
  return { type: 'object', properties, required: Object.keys(properties) }
}

export const pythonTypes: TypeRules = {
  basics: {
    ...each('str SecretStr StrictStr constr pathlib.Path FilePath DirectoryPath', string),
    ...each('int conint StrictInt PositiveInt NonNegativeInt NegativeInt NonPositiveInt', integer),
    ...each(
      'float confloat StrictFloat FiniteFloat PositiveFloat NonNegativeFloat NegativeFloat NonPositiveFloat',
      number,
    ),
    ...each('bool StrictBool', boolean),
    ...each('dict Dict typing.Dict', someFields),
    ...each('bytes fastapi.UploadFile', binary),
    ...each(
      'datetime datetime.datetime AwareDatetime NaiveDatetime PastDatetime FutureDatetime',
      format('date-time'),
    ),
    ...each('date datetime.date PastDate FutureDate', format('date')),
    ...each('time datetime.time', format('time')),
    ...each('timedelta datetime.timedelta', format('duration')),
    ...each('UUID uuid.UUID UUID1 UUID3 UUID4 UUID5 UUID7', format('uuid')),
    ...each('EmailStr pydantic.EmailStr', format('email')),
    ...each('HttpUrl AnyUrl AnyHttpUrl', format('uri')),
    // It comes as a text, and is written as what stood in that.
    ...each('Json pydantic.Json', withSent(anything, string)),
    None: { type: 'null' },
    ...each('Any typing.Any JsonValue', anything),
  },
  holds: {
    ...each(
      'Annotated Awaitable Coroutine Final ClassVar sqlalchemy.orm.Mapped Mapped typing.Annotated typing_extensions.Annotated RootModel pydantic.RootModel NotRequired typing.NotRequired typing_extensions.NotRequired Required typing.Required ReadOnly typing.ReadOnly',
      'itself',
    ),
    ...each(
      'list List set Set tuple Tuple Sequence Iterable typing.List typing.Set typing.Sequence typing.Iterable collections.abc.Sequence frozenset sqlalchemy.orm.WriteOnlyMapped sqlalchemy.orm.DynamicMapped',
      'list',
    ),
    ...each('dict Dict Mapping typing.Dict typing.Mapping', 'map'),
    ...each('Optional typing.Optional', 'nullable'),
  },
  wraps: {
    Page: pageOf({ page: integer, size: integer, pages: integer }),
    LimitOffsetPage: pageOf({ limit: integer, offset: integer }),
  },
  // Packages call their own serializers like those that they build on.
  alike: (name) =>
    /(?<!^rest_framework\.serializers\.\w*)(?<!Feature)ModelSerializer$/.test(name)
      ? 'rest_framework.serializers.ModelSerializer'
      : undefined,
  // `@computed_field` stands above a property that is written like any field.
  written: (owner, { lacksNulls }) => [
    ...(lacksNulls && owner.bases.length > 0 ? owner.fields.map(withoutNeed) : owner.fields),
    ...owner.methods.flatMap(computedField),
  ],
  readsOtherwise,
  takesMore,
  writtenAs: heldAlone,
  writer(owner) {
    const method = writerOfAll(owner)
    return method === undefined ? undefined : { method }
  },
  property(field, owner, isSent = false) {
    if (field.hidden) return undefined
    // This has to come before the checks of type and value, as a computed field has no value to
    // read and its name is already final.
    if (field.computed) return { name: field.name, required: true, isGiven: true, schema: { readOnly: true } }
    // Stores and serializers describe their fields by calls.
    if (!field.type) {
      // Without a type, only a call such as `fields.Str()` makes a property; a plain `limit = 5`
      // is an attribute of the class.
      if (field.value?.is !== 'call') return undefined
      // `kind = fields.Str(data_key='type')`
      const key = plain(namedArgument(field.value.args, 'data_key'))
      return { name: typeof key === 'string' ? key : field.name, required: false }
    }
    if (field.type.is === 'named' && /ClassVar$/.test(field.type.name)) return undefined
    if (/^(?:model_config|__\w+__)$/.test(field.name)) return undefined
    // A call given as the value goes first; only without one is `Annotated[…]` searched for
    // `Field(…)`.
    const said = field.value?.is === 'call' ? field.value : describedIn(field.type)
    // Related rows are no part of a row's own data.
    if (said?.to.is === 'name' && /^[Rr]elationship$/.test(said.to.name)) return undefined
    const args = said?.args ?? []
    // `exclude=True` concerns only what is written, so a request may still bring the field.
    if (!isSent && isLeftOut(args)) return undefined
    const method = isSent ? undefined : writerOf(field, owner)
    // For `size: int = 20` this is 20. The default within a call is left to `pythonLimits`.
    const usual = field.value?.is === 'call' ? undefined : plain(field.value)
    const isLeft = mayBeMissing.test(nameOf(field.type))
    // `size: int` is required and not given, `size: int = 20` is both, and `NotRequired[int]` is
    // neither.
    return {
      name: aliasIn(args, isSent) ?? field.name,
      // `Annotated[str | None, Field(default=None)]`
      // An answer has each field; where nothing was set, it has the default.
      required: !isLeft,
      isGiven: !isLeft && hasDefault(field.value ?? said),
      ...(method !== undefined && { method }),
      schema: {
        ...described(field.doc),
        ...(usual !== undefined && usual !== null && { default: usual }),
        ...pythonLimits(args, isMany(field.type)),
      },
    }
  },
  spelling: spellingOf,
  choice(field, owner) {
    // Where a member holds a list, its first item stands for the choice and the others are
    // ignored.
    const said = plain(field.value?.is === 'list' ? field.value.items[0] : field.value)
    if (typeof said === 'string' || typeof said === 'number') return said
    const isAuto = field.value?.is === 'call' && /^auto$/.test(calledName(field.value))
    return isAuto ? numbered(field, owner) : undefined
  },
}

const calledName = ({ to }: Extract<Expression, { is: 'call' }>) =>
  to.is === 'name' || to.is === 'member' ? to.name : ''

/** `small = auto()` counts on, unless the enumeration is one of texts. */
function numbered(field: Field, { bases, fields }: TypeCode): string | number {
  // Bases may come with their module: `enum.IntEnum` counts as `IntEnum`.
  const names = bases.map((one) => nameOf(one).split('.').at(-1)!)
  // One base outside of this list, such as `StrEnum`, is enough to give the name in small letters:
  // `SMALL = auto()` is `small`.
  if (!names.every((name) => /^(?:Int)?(?:Enum|Flag)$|^int$|^str$/.test(name)))
    return field.name.toLowerCase()
  // Counts through the members in their order up to the one asked for: after `A = 5`, `B = auto()`
  // is 6 and `C = auto()` is 7.
  let last = 0
  for (const { name, value } of fields) {
    const said = plain(value)
    last = typeof said === 'number' ? said : last + 1
    if (name === field.name) break
  }
  // With `str` among the bases, the number is turned into a text: `1` becomes `"1"`.
  return names.includes('str') ? `${last}` : last
}

/** Classes of packages that models build on for what they can do, and fields and forms of which the code tells all. */
export const bringsNoFields =
  /(?:^|\.)(?:object|ABC|Generic|Protocol|TypedDict|NamedTuple|Struct|Model|Schema|Serializer|Enum|AsyncAttrs|MappedAsDataclass|\w*(?:Mixin|BaseModel|GenericModel|SQLModel|DeclarativeBase|Settings|Form|Field|View|QuerySet|Manager|Exception))$/

/** What a model takes over from one above it: spelled as it spells all, and without what it names anew by an alias. */
export function inheritedBy(
  owner: TypeCode,
  above: JsonObject,
  spelling: string | undefined,
  isSent: boolean,
): JsonObject {
  // A field that `property` leaves out has no name here, which also differs from its own, so the
  // property of the same name from above is dropped with the renamed ones.
  const renamed = owner.fields.filter((field) => {
    const name = pythonTypes.property(field, owner, isSent)?.name
    return field.type && name !== field.name && !/^(?:model_config|__\w+__)$/.test(field.name)
  })
  // The schema from above is handed back itself, not a copy, so callers must not change it.
  if (renamed.length === 0 && !spelling) return above
  // Only names that start with a small word and an underscore are spelled anew: `created_at` is,
  // while `id` and `createdAt` stay.
  const spelled = (name: string) => (spelling && /^[a-z\d]+_/.test(name) ? respelled(name, spelling) : name)
  const kept = Object.entries(recordOf(above.properties)).filter(
    ([name]) => !renamed.some((field) => field.name === name),
  )
  // This compares names as they are spelled above, so it must happen before they are respelled.
  // Otherwise `required` would lose the names that change.
  const required = listOf(above.required).filter((name) => kept.some(([one]) => one === name))
  return {
    ...above,
    properties: Object.fromEntries(kept.map(([name, schema]) => [spelled(name), schema])),
    ...(above.required !== undefined && { required: required.map((name) => spelled(`${name}`)) }),
  }
}
