/*
 * Works out the schema of a serializer from its inner `Meta`, the properties of the model named
 * there and the fields that the class declares itself. `modelSerializer` first settles which names
 * are wanted, then finds a schema for each, and last decides which are required, so each step
 * builds on the one before. The lookups for a single field answer undefined where they have
 * nothing to say, and the next source then gets its turn. `withoutRemoved` instead takes a
 * finished schema and strips from it what the class disowns.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { Expression, FunctionCode } from '../code'
import type { Derived, Tracing } from '../program/natives'
import { Shape } from '../program/shape'
import {
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  membersOf,
  oneOf,
  plainTextOf,
  Scope,
  type Value,
} from '../program/values'
import { namedArgument, plain } from '../types/basics'
import { orNull } from '../types/combined'
import { allWritten, askedIn, sentFor, withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { given, numberIn } from './python-options'

// Serializers that take their fields over from a model.

/** `class Meta: model = User; fields = ['id', 'name']` */
export const modelSerializer: Derived = (type, own, tracer) => {
  const meta = type.code.inner.find(({ name }) => name === 'Meta')
  // Each line may build on those above it: `small = ['id', 'name']`, `fields = small + ['price']`.
  const within = new Scope(type.module, type.module.scope)
  // The order of the lines matters: each value is evaluated in the scope that the earlier ones
  // have already filled, and a later line of the same name replaces the earlier one.
  for (const { name, value } of meta?.fields ?? [])
    if (value) within.names.set(name, tracer.evaluate(value, within))
  const said = (name: string) => within.names.get(name)
  const schemas = schemasOf(tracer)
  const source = schemas.resolved(schemas.ofValue(said('model')))
  // Items that can't be read as text are dropped, so an empty list means either that nothing was
  // said or that nothing could be read.
  const listed = (name: string) => itemsOf(said(name)).flatMap((one) => plainTextOf(one) ?? [])
  const chooses = type.code.methods.find(({ name }) => name === 'get_field_names')
  // The method is followed as if called on an instance. Names that it yields go before `fields`;
  // if none can be read, `fields` still counts.
  const chosen = chooses && itemsOf(tracer.call(methodIn(type, chooses), [], type.module)).map(plainTextOf)
  const picked = (chosen ?? []).flatMap((one) => one ?? [])
  const [names, excluded, readOnly] = [
    picked.length > 0 ? picked : listed('fields'),
    listed('exclude'),
    listed('read_only_fields'),
  ]
  const declared = recordOf(own.properties)
  const all = recordOf(source.properties)
  const extra = membersOf(said('extra_kwargs'))
  /** `extra_kwargs = {'password': {'write_only': True}}`, for fields that aren't declared */
  const extraFor = (name: string): JsonObject => {
    // Keys without a value are left out by `given`, so `read_only: False` takes nothing away from
    // the model's schema. `required` differs: a stated False is kept, because it must override
    // what the model says.
    const options = membersOf(extra.get(name))
    const needed = options.get('required')
    return given({
      readOnly: isTrue(options.get('read_only')) || undefined,
      writeOnly: isTrue(options.get('write_only')) || undefined,
      required: needed ? isTrue(needed) : undefined,
    })
  }
  /** `@property def avatar_url(self)` of the model, which no request can set. */
  const computed = (name: string): JsonObject | undefined => {
    const model = oneOf(said('model'))
    if (model.is !== 'type') return undefined
    // Only methods written in the model's own class are found here, not those of its bases.
    const method = model.code.methods.find((one) => one.name === name)
    if (!method) return undefined
    const value = tracer.member(instanceOf(model), name, model.module)
    const schema = schemas.ofValue(value.is === 'function' ? tracer.call(value, [], model.module) : value)
    // A method whose result is unknown or null counts as not found, so that the chain of fallbacks
    // goes on.
    return isEmpty(schema) || schema.type === 'null' ? undefined : { ...schema, readOnly: true }
  }
  /** `_depth = IntegerField()`, which is hidden elsewhere */
  const hidden = (name: string): JsonObject | undefined => {
    const value = name.startsWith('_') ? type.code.fields.find((one) => one.name === name)?.value : undefined
    return value && Shape.in(tracer.evaluate(value, type.module.scope))?.schema
  }
  const model = oneOf(said('model'))
  const depth = numberIn(said('depth'))
  const fieldNamed = (name: string) => type.code.fields.find((one) => one.name === name)?.value
  // Without chosen names, the model's properties come first and then the declared ones, each once:
  // `id, name` and `name, total` give `id, name, total`.
  const wanted = names.length > 0 ? names : [...new Set([...Object.keys(all), ...Object.keys(declared)])]
  const properties = Object.fromEntries(
    wanted.flatMap((name) => {
      // `exclude` wins even over a name that `fields` lists.
      if (excluded.includes(name)) return []
      // `owner_id`: the number of what `owner` leads to can only be read.
      const other = name.endsWith('_id') ? all[name.slice(0, -3)] : undefined
      // `name = auto_field(required=True)` leaves the rest to the model.
      const { readOnly: isRead, ...rest } = recordOf(declared[name])
      const isDeclared = Object.hasOwn(declared, name)
      // The path in `source` is followed only if the declared field has no schema of its own
      // beyond being read-only; one with a stated type keeps it.
      const source = isEmpty(rest) && isDeclared && throughSource(tracer, model, fieldNamed(name))
      const whole = depth === 1 && !isDeclared && shownWhole(tracer, model, name)
      // Inside this callback `own` is the schema of one field and hides the parameter of that
      // name. It stays undefined where the declaration adds nothing, which hands the choice to the
      // model's column below.
      const own =
        source || whole
          ? { ...(source || whole), readOnly: true }
          : isEmpty(rest)
            ? isRead && all[name]
              ? { ...recordOf(all[name]), readOnly: true }
              : undefined
            : declared[name]
      // True where the field has a separate form for requests and that form is empty. The model's
      // column then stands in for what is sent, while the field's own schema stays for what is
      // written.
      const isTakenAsUsual =
        own !== undefined && sentFor(own as JsonObject) !== own && isEmpty(sentFor(own as JsonObject))
      // The first source with an answer wins: the field itself, the model's column, a hidden
      // field, a computed one, then the relation behind an `_id` name. The bare declaration comes
      // last, so that a declared name still gets an entry.
      const schema = recordOf(
        (isTakenAsUsual && all[name] ? withSent(recordOf(own), recordOf(all[name])) : own) ??
          all[name] ??
          hidden(name) ??
          computed(name) ??
          (other && { ...recordOf(other), readOnly: true }) ??
          declared[name],
      )
      // `required` is taken out here because it belongs to the list of the whole object, not to
      // the schema of one property; `isNeeded` asks for it again.
      const { required: _, ...said } = isDeclared ? {} : extraFor(name)
      // `read_only_fields` say nothing of fields that are declared.
      const isShown = !isDeclared && readOnly.includes(name)
      const shown = { ...schema, ...said, ...(isShown && { readOnly: true }) }
      // With `source='owner'` the column `owner` decides whether null may be written, not the name
      // of the field.
      const isNullable = isDeclared && mayBeNothing(recordOf(all[columnOf(fieldNamed(name)) ?? name]))
      return [[name, isNullable ? writtenOrNull(shown) : shown]]
    }),
  )
  // For declared fields only the serializer's word counts, so the model's demands for the same
  // names are filtered out.
  const needed = new Set([
    ...askedIn(own),
    ...listOf(source.required).filter((name) => !Object.hasOwn(declared, String(name))),
  ])
  // For a field that isn't declared, `extra_kwargs` has the last word: `required: False` frees a
  // name that the model demands, and True demands one that it doesn't.
  const isNeeded = (name: string) =>
    (Object.hasOwn(declared, name) ? undefined : extraFor(name).required) ?? needed.has(name)
  const required = Object.keys(properties).filter(
    (name) => isNeeded(name) && !recordOf(properties[name]).readOnly,
  )
  // Without the model, its other fields are unknown.
  const isOpen =
    (said('model') !== undefined && names.length === 0 && Object.keys(all).length === 0) ||
    // `def get_field_names(self, …): if self.context.get('whole'): fields += more`
    (chooses !== undefined && (picked.length === 0 || /"is":"ways"/.test(JSON.stringify(chooses.body))))
  return {
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    ...(isOpen && { 'x-discovery-incomplete': ['properties'] }),
  }
}

/** `owner = ReadOnlyField(source='owner.username')` is what the model has there. */
function throughSource(tracer: Tracing, model: Value, value: Expression | undefined): JsonObject | undefined {
  const said = value?.is === 'call' ? plain(namedArgument(value.args, 'source')) : undefined
  if (typeof said !== 'string' || model.is !== 'type') return undefined
  // `owner.username` starts at an instance of the model, goes to its `owner` and from there to
  // `username`.
  const found = said
    .split('.')
    .reduce<Value>((one, name) => oneOf(tracer.member(one, name, model.module)), instanceOf(model))
  const schema = schemasOf(tracer).ofValue(
    found.is === 'function' ? tracer.call(found, [], model.module) : found,
  )
  // A path that leads nowhere still gives a schema, marked as incomplete. Undefined would make the
  // caller fall back to the column of the same name.
  return isEmpty(schema) || schema.type === 'null' ? { 'x-discovery-incomplete': ['type'] } : schema
}

const methodIn = (type: Located<'type'>, code: FunctionCode): Value => ({
  is: 'function',
  code,
  scope: type.module.scope,
  self: instanceOf(type),
})

/** `depth = 1` shows all of a thing where else its key would stand. */
function shownWhole(tracer: Tracing, model: Value, name: string): JsonObject | undefined {
  // The field must be a call in the model's own class. Its first type is shown in full and
  // read-only; a list without a type is only marked as incomplete, and otherwise the column's
  // usual schema stays.
  const field = model.is === 'type' ? model.code.fields.find((one) => one.name === name)?.value : undefined
  if (model.is !== 'type' || field?.is !== 'call') return undefined
  const made = tracer.evaluate(field, model.module.scope)
  const [typed] = (made.is === 'outside' && made.types) || []
  const schemas = schemasOf(tracer)
  if (typed) return { ...allWritten(schemas.resolved(schemas.ofType(typed))), readOnly: true }
  return Shape.in(made)?.schema.type === 'array' ? { 'x-discovery-incomplete': ['type'] } : undefined
}

/** `owner_id = PrimaryKeyRelatedField(source='owner')`; what a method computes is of no column. */
export function columnOf(field: Expression | undefined): string | undefined {
  if (field?.is !== 'call') return undefined
  // The result must not be undefined here, or the caller would look up a column by the field's own
  // name and might take over its null.
  if (/"(?:SerializerMethodField|Method|Function)"/.test(JSON.stringify(field.to))) return ''
  const said = plain(namedArgument(field.args, 'source') ?? namedArgument(field.args, 'attribute'))
  return said === undefined || said === null ? undefined : `${said}`
}

const mayBeNothing = ({ type, anyOf }: JsonObject): boolean =>
  listOf(type).includes('null') || listOf(anyOf).some((one) => recordOf(one).type === 'null')

/** A column without a value is written as null, whatever the field takes from a request. */
export const writtenOrNull = (schema: JsonObject): JsonObject =>
  schema.writeOnly
    ? schema
    : schema.readOnly
      ? { ...orNull(schema), readOnly: true }
      : withSent(orNull(schema), sentFor(schema))

/** What a serializer says of the fields of others: `name = None`, and those that are hidden. */
export function withoutRemoved({ code }: Located<'type'>, schema: JsonObject): JsonObject {
  const isNone = (name: string) =>
    code.fields.some((one) => one.name === name && one.value?.is === 'constant' && one.value.value === null)
  const all = Object.entries(recordOf(schema.properties))
  const left = all.filter(([name, one]) => !recordOf(one).not && !isNone(name))
  // The same object goes back when nothing was removed, so a reference in it stays as it is.
  if (left.length === all.length) return schema
  const names = left.map(([name]) => name)
  // A removed name must leave `required` too, or the schema would demand a property that it no
  // longer describes.
  const required = listOf(schema.required).filter((name) => names.includes(`${name}`))
  return { ...schema, properties: Object.fromEntries(left), required }
}
