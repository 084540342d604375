import { type JsonObject, listOf, recordOf } from '../../base/record'
import { type Expression, type FunctionCode, named as namedType, type TypeCode } from '../code'
import { becomes, entriesOf } from '../program/builtins'
import { basicSchema } from '../program/holding'
import {
  type Call,
  type Derived,
  type Knowledge,
  methodsOf,
  type Native,
  type Tracing,
} from '../program/natives'
import { checked, Shape, shapeValue } from '../program/shape'
import { isVague } from '../program/vague'
import {
  allOf,
  constant,
  eitherOf,
  hole,
  isKnown,
  isTrue,
  itemsOf,
  keysOf,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  Scope,
  shaped,
  sure,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { saidInExamples } from '../settings-files'
import {
  anything,
  binary,
  boolean,
  each,
  format,
  integer,
  namedArgument,
  number,
  plain,
  string,
} from '../types/basics'
import { orNull } from '../types/combined'
import { allWritten, askedIn, sentFor, withoutSecrets, withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { readAsJson } from './python-bodies'
import { withHooks } from './python-marshmallow'
import { methodCalls } from './python-methods'
import { documentedField } from './python-spectacular'
import { isOfType } from './python-types'

/** `str` in `list[str]` */
export function basic(value: Value = unknown): Value {
  const schema = value.is === 'outside' && !value.data ? basicSchema(value.path, 'python') : undefined
  return schema ? shaped(schema) : value
}

const numberIn = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'constant' && typeof one.value === 'number' ? one.value : undefined
}

const given = (entries: Record<string, unknown>): JsonObject =>
  Object.fromEntries(Object.entries(entries).filter(([, value]) => value !== undefined))

/** Choices stand as pairs of a value and its name. */
export function choicesIn(value: Value | undefined): JsonObject {
  const one = oneOf(value)
  const all =
    one.is === 'outside' && one.self?.is === 'type'
      ? one.self.code.fields.map(({ value: of }) => plain(of?.is === 'list' ? of.items[0] : of))
      : itemsOf(value).map((item) => saidBy(item.is === 'list' ? item.items[0] : item))
  const isKnown = all.length > 0 && !all.includes(undefined) && !all.includes(null)
  return isKnown ? { enum: all } : {}
}

const saidBy = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'constant' ? one.value : plainTextOf(one)
}

export const mayBeNull = (named: ReadonlyMap<string, Value>): boolean =>
  isTrue(named.get('allow_null')) || isTrue(named.get('allow_none'))

/** A field of a serializer: of Marshmallow or of the REST framework of Django. */
export const field =
  (schema: JsonObject, isNeeded: boolean): Native =>
  ({ named, args }) => {
    const needed = named.get('required')
    const limits = given({
      minLength: schema.type === 'string' ? numberIn(named.get('min_length')) : undefined,
      maxLength: schema.type === 'string' ? numberIn(named.get('max_length')) : undefined,
      minimum: numberIn(named.get('min_value')),
      maximum: numberIn(named.get('max_value')),
      description: plainTextOf(named.get('help_text')),
      readOnly:
        schema.readOnly || isTrue(named.get('read_only')) || isTrue(named.get('dump_only')) || undefined,
      writeOnly: isTrue(named.get('write_only')) || isTrue(named.get('load_only')) || undefined,
    })
    // `validate=OneOf(['a', 'b'])`
    const validator = allOf(named.get('validate')).flatMap((one) => (one.is === 'list' ? one.items : [one]))
    const oneOfThese = validator.find((one) => one.is === 'outside' && /\.OneOf\b/.test(one.path))
    const picked = oneOfThese?.is === 'outside' ? oneOfThese.args?.[0] : undefined
    const said = {
      ...schema,
      ...choicesIn(named.get('choices') ?? picked ?? (schema.isChoice ? args[0] : undefined)),
      ...limits,
    }
    delete said.isChoice
    const isOptional = needed
      ? !isTrue(needed)
      : !isNeeded || Boolean(limits.readOnly) || named.has('default')
    return shapeValue('field', new Shape(mayBeNull(named) ? orNull(said) : said, isOptional))
  }

/** `auto_field('name', required=True)`: what a column says, but for what is said here. */
const autoField: Native = ({ named }) => shapeValue('field', new Shape({}, !isTrue(named.get('required'))))

/** `Nested('self')`, `Nested('OrderSchema')` */
function namedSchema({ tracer, module, line }: Call, said: Value | undefined): Value | undefined {
  const name = plainTextOf(said)
  if (!name) return said
  const around = [...module.types.values()].find(({ code }) => code.line <= line && line <= code.lastLine)
  return name === 'self' ? (around ?? unknown) : (tracer.names.find(module, name, 'type') ?? unknown)
}

const nested =
  (isNeeded: boolean): Native =>
  (call) => {
    const { args, named } = call
    const said = namedSchema(call, args[0])
    const whole = schemaOfMade(oneOf(said)) ?? schemasOf(call.tracer).ofValue(said)
    const schema = partOf(call.tracer, said, whole, named)
    return field(isTrue(named.get('many')) ? { type: 'array', items: schema } : schema, isNeeded)(call)
  }

const classAround = ({ module, line }: Call): Located<'type'> | undefined =>
  [...module.types.values()].find(({ code }) => code.line <= line && line <= code.lastLine)

/** `Pluck(OwnerSchema, 'name')` writes one field in place of all. */
const plucked =
  (isNeeded: boolean): Native =>
  (call) => {
    const { args, named, tracer } = call
    const whole = schemasOf(tracer).resolved(schemasOf(tracer).ofValue(namedSchema(call, args[0])))
    const one = recordOf(recordOf(whole.properties)[plainTextOf(args[1] ?? named.get('field_name')) ?? ''])
    return field(isTrue(named.get('many')) ? { type: 'array', items: one } : one, isNeeded)(call)
  }

/** `total = Method('get_total')`, `label = Function(lambda order: order.name)`: only answers have these. */
const computedField: Native = (call) => {
  const { args, named, tracer, module } = call
  const said = oneOf(args[0] ?? named.get('serialize') ?? named.get('func'))
  const owner = classAround(call)
  const name = plainTextOf(said)
  const own = name && owner ? oneOf(tracer.member(instanceOf(owner), name, module)) : said
  const schema =
    own.is === 'function' && own.code.returns && !isVague(own.code.returns)
      ? schemasOf(tracer).ofType({ type: own.code.returns, module: own.scope.module })
      : own.is === 'function'
        ? schemasOf(tracer).ofValue(tracer.call(own, [], module))
        : {}
  const isOpen = isEmpty(schema) || schema.type === 'null'
  const isTaken = named.has('deserialize') || args.length > 1
  return field({ ...(isOpen ? open : schema), ...(!isTaken && { readOnly: true }) }, false)(call)
}

const listField =
  (isNeeded: boolean): Native =>
  (call) => {
    const said = oneOf(call.args[0] ?? call.named.get('child') ?? call.named.get('cls_or_instance'))
    // `fields.List(fields.String)`, without brackets
    const isBare = said.is === 'outside' && said.data === undefined && /\bfields\.\w+$/.test(said.path)
    const items = Shape.in(isBare ? call.tracer.call(said, [], call.module) : said)?.schema ?? {}
    return field({ type: 'array', items }, isNeeded)(call)
  }

/** `class PriceField(DecimalField)` takes what that does, unless it writes and reads it in its own way. */
const fields = (isNeeded: boolean): Record<string, Native> => {
  const known = ready(isNeeded)
  const own = Object.entries(known).map(([name, one]) => [`${name}.new`, ownField(one, isNeeded)])
  return { ...known, ...Object.fromEntries(own) }
}

/** What a field is given to write. */
const storedPath = 'rest_framework.stored'
const stored = outside(storedPath)

/** Arguments are mostly kept under their names: `self.serializer = serializer`. */
const madeField = ({ self, named, args, tracer, module }: Call): Value => {
  const type = oneOf(self)
  if (type.is !== 'type') return unknown
  const maker = oneOf(tracer.member(type, '__init__', module))
  const names = maker.is === 'function' ? maker.code.parameters.map(({ name }) => name) : []
  const inOrder = args.map((value, place): [string, Value] => [names[place] ?? `${place}`, value])
  return { ...object([...inOrder, ...named]), type: instanceOf(type).typed }
}

/** `def __init__(self, *args, allow_none=True, **kwargs)` */
function withUsual({ tracer, self = unknown, module, named }: Call): ReadonlyMap<string, Value> {
  const maker = oneOf(tracer.member(self, '__init__', module))
  const told = maker.is === 'function' ? maker.code.parameters : []
  const usual = told.flatMap(({ name, value }): [string, Value][] =>
    /^(?:allow_n(?:one|ull)|required)$/.test(name) && value?.is === 'constant' ? [[name, value]] : [],
  )
  return new Map([...usual, ...named])
}

/** `def _serialize(self, value, attr, obj)` */
function ownMarshmallow(
  call: Call,
  usual: Native,
  shown: Located<'function'>,
  taken: Value | undefined,
): Value | undefined {
  const { tracer, module } = call
  const schemas = schemasOf(tracer)
  const written = schemas.ofValue(tracer.call(shown, [stored], module))
  const base = usual(call)
  const taking = Shape.in(base)?.schema ?? {}
  if (isEmpty(written) || written.type === 'null' || written.type === taking.type) return base
  const asked = taken?.is === 'function' && isEmpty(taking) ? open : taking
  return field(withSent(written, asked), false)(call)
}

export const ownField =
  (usual: Native, isNeeded: boolean): Native =>
  (said) => {
    const call = { ...said, named: withUsual(said) }
    const { tracer, self = unknown, module, named } = call
    const [[shown, taken], [serialize, deserialize]] = [
      ['to_representation', 'to_internal_value'],
      ['_serialize', '_deserialize'],
    ].map((names) => names.map((name) => oneOf(tracer.member(self, name, module)))) as [Value[], Value[]]
    if (serialize?.is === 'function') return ownMarshmallow(call, usual, serialize, deserialize)
    const type = oneOf(self)
    const documented = type.is === 'type' && documentedField(tracer, type.code.marks, type.module)
    if (shown?.is !== 'function') return documented ? field(documented, isNeeded)(call) : usual(call)
    const schemas = schemasOf(tracer)
    const made = madeField(call)
    const picked = pickedFrom(call)
    const writtenBy = (one: Located<'function'>) =>
      tracer.call({ ...one, self: made }, [picked ? shaped(picked) : stored], module)
    const schemaOf = (one: Located<'function'>) =>
      one.code.returns && !isVague(one.code.returns)
        ? schemas.ofType({ type: one.code.returns, module: one.scope.module })
        : schemas.ofValue(writtenBy(one))
    const one = picked ? withTexts(schemaOf(shown)) : schemaOf(shown)
    const isMany = isTrue(named.get('many'))
    const isOpen = isEmpty(one) || one.type === 'null'
    if (isOpen && documented) return field(documented, isNeeded)(call)
    const base = usual(call)
    const taking = Shape.in(base)?.schema ?? {}
    if (one.type !== undefined && one.type === taking.type && !isMany) return base
    // `return value`: as the model says
    if (isEmpty(one) && oneOf(writtenBy(shown)) === stored) return field({}, isNeeded)(call)
    const written = isOpen ? open : isMany ? { type: 'array', items: one } : one
    const isSame =
      isTrue(named.get('read_only')) ||
      (!isOpen && taken?.is === 'function' && JSON.stringify(schemaOf(taken)) === JSON.stringify(one))
    const asked = taken?.is === 'function' ? (picked ?? open) : isMany ? {} : taking
    // Choices are those of what it takes.
    const others = new Map([...named].filter(([name]) => name !== 'choices'))
    return field(isSame ? written : withSent(written, asked), isNeeded)({ ...call, named: others })
  }

/** `class Status(ChoiceSet): CHOICES = [('on', 'On'), …]`, and `ChoiceField(choices=Status)` that tells them apart. */
function pickedFrom({ tracer, named, module }: Call): JsonObject | undefined {
  const said = oneOf(named.get('choices'))
  const listed = said.is === 'type' ? tracer.member(said, 'CHOICES', module) : said
  const { enum: all } = choicesIn(listed)
  return all ? { ...(listOf(all).every((one) => typeof one === 'string') && string), enum: all } : undefined
}

/** `{'value': value, 'label': self.labels[value]}`: what stands beside a choice is its name. */
const withTexts = (schema: JsonObject): JsonObject => {
  const parts = Object.entries(recordOf(schema.properties))
  const named = parts.map(([name, one]) => [name, isEmpty(one) ? string : one] as const)
  return parts.length > 0 ? { ...schema, properties: Object.fromEntries(named) } : schema
}

const open: JsonObject = { 'x-discovery-incomplete': ['type'] }

/** `SlugRelatedField(slug_field='name', many=True)` */
const perhapsMany =
  (schema: JsonObject, isNeeded: boolean, isShown = false): Native =>
  (call) => {
    const whole = isTrue(call.named.get('many')) ? { type: 'array', items: schema } : schema
    return field({ ...whole, ...(isShown && { readOnly: true }) }, isNeeded)(call)
  }

/** `DecimalField(coerce_to_string=False)` */
const decimalField =
  (isNeeded: boolean): Native =>
  (call) => {
    const said = call.named.get('coerce_to_string')
    return field(said && !isTrue(said) ? number : format('decimal'), isNeeded)(call)
  }

/** `DictField(child=IntegerField())` */
const mapField =
  (isNeeded: boolean): Native =>
  (call) => {
    const { named, args, tracer, module } = call
    const said = oneOf(named.get('child') ?? named.get('values') ?? args[1])
    const isBare = said.is === 'outside' && said.data === undefined && /\bfields\.\w+$/.test(said.path)
    const values = Shape.in(isBare ? tracer.call(said, [], module) : said)?.schema
    return field({ type: 'object', ...(values && { additionalProperties: values }) }, isNeeded)(call)
  }

/** `MultipleChoiceField(choices=…)` */
const choicesField =
  (isNeeded: boolean): Native =>
  (call) => {
    const { named, args } = call
    const items = { ...string, ...choicesIn(named.get('choices') ?? args[0]) }
    const others = new Map([...named].filter(([name]) => name !== 'choices'))
    return field({ type: 'array', items }, isNeeded)({ ...call, named: others })
  }

/** `DateTimeField(format='%d.%m.%Y')` writes a text of its own kind. */
const timeField =
  (kind: string, isNeeded: boolean): Native =>
  (call) => {
    const isOwn = plainTextOf(call.named.get('format'))?.includes('%') === true
    return field(isOwn ? withSent(string, format(kind)) : format(kind), isNeeded)(call)
  }

const ready = (isNeeded: boolean): Record<string, Native> => ({
  ...each('Str String CharField SlugField RegexField', field(string, isNeeded)),
  ...each('Int Integer IntegerField', field(integer, isNeeded)),
  ...each('Float Number FloatField', field(number, isNeeded)),
  ...each('Decimal DecimalField', decimalField(isNeeded)),
  ...each('Bool Boolean BooleanField NullBooleanField', field(boolean, isNeeded)),
  ...each('DateTime AwareDateTime NaiveDateTime DateTimeField', timeField('date-time', isNeeded)),
  ...each('Date DateField', timeField('date', isNeeded)),
  ...each('Time TimeField', timeField('time', isNeeded)),
  ...each('Email EmailField', field(format('email'), isNeeded)),
  ...each('Url URL URLField', field(format('uri'), isNeeded)),
  ...each('UUID UUIDField', field(format('uuid'), isNeeded)),
  ...each('FileField ImageField', field(withSent(format('uri'), binary), isNeeded)),
  ...each('Dict Mapping DictField', mapField(isNeeded)),
  ...each('MultipleChoiceField TypedMultipleChoiceField', choicesField(isNeeded)),
  // The server sets it, and nobody sees it.
  HiddenField: () => shapeValue('field', new Shape(hiddenField, true)),
  JSONField: field(anything, isNeeded),
  ...each('ChoiceField TypedChoiceField', field({ ...string, isChoice: true }, isNeeded)),
  ...each('PrimaryKeyRelatedField', field(integer, isNeeded)),
  SlugRelatedField: perhapsMany(string, isNeeded),
  HyperlinkedRelatedField: perhapsMany(format('uri'), isNeeded),
  StringRelatedField: perhapsMany(string, false, true),
  HyperlinkedIdentityField: field({ ...string, readOnly: true }, false),
  // What it is, the model says.
  ReadOnlyField: () => shapeValue('field', new Shape({ readOnly: true }, true)),
  ...each('Field RelatedField', field({}, isNeeded)),
  Raw: field(anything, isNeeded),
  ...each('List ListField ListSerializer', listField(isNeeded)),
  ...each('Nested', nested(isNeeded)),
  Pluck: plucked(isNeeded),
  ...each('Method Function', computedField),
})

const hiddenField: JsonObject = { not: {} }

/** What a serializer says of the fields of others: `name = None`, and those that are hidden. */
export function withoutRemoved({ code }: Located<'type'>, schema: JsonObject): JsonObject {
  const isNone = (name: string) =>
    code.fields.some((one) => one.name === name && one.value?.is === 'constant' && one.value.value === null)
  const all = Object.entries(recordOf(schema.properties))
  const left = all.filter(([name, one]) => !recordOf(one).not && !isNone(name))
  if (left.length === all.length) return schema
  const names = left.map(([name]) => name)
  const required = listOf(schema.required).filter((name) => names.includes(`${name}`))
  return { ...schema, properties: Object.fromEntries(left), required }
}

/** `owner = ReadOnlyField(source='owner.username')` is what the model has there. */
function throughSource(tracer: Tracing, model: Value, value: Expression | undefined): JsonObject | undefined {
  const said = value?.is === 'call' ? plain(namedArgument(value.args, 'source')) : undefined
  if (typeof said !== 'string' || model.is !== 'type') return undefined
  const found = said
    .split('.')
    .reduce<Value>((one, name) => oneOf(tracer.member(one, name, model.module)), instanceOf(model))
  const schema = schemasOf(tracer).ofValue(
    found.is === 'function' ? tracer.call(found, [], model.module) : found,
  )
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

/** `class Meta: model = User; fields = ['id', 'name']` */
export const modelSerializer: Derived = (type, own, tracer) => {
  const meta = type.code.inner.find(({ name }) => name === 'Meta')
  // Each line may build on those above it: `small = ['id', 'name']`, `fields = small + ['price']`.
  const within = new Scope(type.module, type.module.scope)
  for (const { name, value } of meta?.fields ?? [])
    if (value) within.names.set(name, tracer.evaluate(value, within))
  const said = (name: string) => within.names.get(name)
  const schemas = schemasOf(tracer)
  const source = schemas.resolved(schemas.ofValue(said('model')))
  const listed = (name: string) => itemsOf(said(name)).flatMap((one) => plainTextOf(one) ?? [])
  const chooses = type.code.methods.find(({ name }) => name === 'get_field_names')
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
    const method = model.code.methods.find((one) => one.name === name)
    if (!method) return undefined
    const value = tracer.member(instanceOf(model), name, model.module)
    const schema = schemas.ofValue(value.is === 'function' ? tracer.call(value, [], model.module) : value)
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
  const wanted = names.length > 0 ? names : [...new Set([...Object.keys(all), ...Object.keys(declared)])]
  const properties = Object.fromEntries(
    wanted.flatMap((name) => {
      if (excluded.includes(name)) return []
      // `owner_id`: the number of what `owner` leads to can only be read.
      const other = name.endsWith('_id') ? all[name.slice(0, -3)] : undefined
      // `name = auto_field(required=True)` leaves the rest to the model.
      const { readOnly: isRead, ...rest } = recordOf(declared[name])
      const isDeclared = Object.hasOwn(declared, name)
      const source = isEmpty(rest) && isDeclared && throughSource(tracer, model, fieldNamed(name))
      const whole = depth === 1 && !isDeclared && shownWhole(tracer, model, name)
      const own =
        source || whole
          ? { ...(source || whole), readOnly: true }
          : isEmpty(rest)
            ? isRead && all[name]
              ? { ...recordOf(all[name]), readOnly: true }
              : undefined
            : declared[name]
      const isTakenAsUsual =
        own !== undefined && sentFor(own as JsonObject) !== own && isEmpty(sentFor(own as JsonObject))
      const schema = recordOf(
        (isTakenAsUsual && all[name] ? withSent(recordOf(own), recordOf(all[name])) : own) ??
          all[name] ??
          hidden(name) ??
          computed(name) ??
          (other && { ...recordOf(other), readOnly: true }) ??
          declared[name],
      )
      const { required: _, ...said } = isDeclared ? {} : extraFor(name)
      // `read_only_fields` say nothing of fields that are declared.
      const isShown = !isDeclared && readOnly.includes(name)
      const shown = { ...schema, ...said, ...(isShown && { readOnly: true }) }
      const isNullable = isDeclared && mayBeNothing(recordOf(all[columnOf(fieldNamed(name)) ?? name]))
      return [[name, isNullable ? writtenOrNull(shown) : shown]]
    }),
  )
  const needed = new Set([
    ...askedIn(own),
    ...listOf(source.required).filter((name) => !Object.hasOwn(declared, String(name))),
  ])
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

/** `OrderedDict([('count', 1), ('results', data)])` */
const pairsIn = (value: Value | undefined): [string, Value][] =>
  itemsOf(value).flatMap((pair): [string, Value][] => {
    const [name, of] = itemsOf(pair)
    const key = plainTextOf(name)
    return key !== undefined && of ? [[key, of]] : []
  })

/** A pair whose name only the running program knows. */
/** `{'wheels': 4}`, which has no other keys: `list(counts)` */
const isWholeMap = (value: Value): boolean =>
  value.is === 'object' &&
  value.members.size > 0 &&
  !(value.type ?? value.each ?? value.like ?? value.keys ?? value.optional ?? value.open)

const isUnnamed = (pair: Value): pair is Located<'list'> =>
  pair.is === 'list' && pair.items.length === 2 && plainTextOf(pair.items[0]) === undefined

const eachIn = (value: Value | undefined): Value | undefined => {
  const one = oneOf(value)
  return one.is === 'object' && one.members.size === 0 && isKnown(one.each) ? one.each : undefined
}

const dictionary: Native = ({ args, named }) => {
  if (args[0]?.is === 'input') return args[0]
  // `dict(by_owner)` is a copy.
  const copied = oneOf(args[0])
  if (copied.is === 'object' && copied.each && named.size === 0) return { ...copied }
  // `dict(serializer.data)`
  const isMade = /^(?:shaped|instance)$/.test(copied.is) || Shape.in(copied) !== undefined
  if (isMade && named.size === 0) return args[0]!
  if (args[0] && (isMade || !isKnown(copied)))
    return { ...object([...named]), ...(isMade && { like: [copied] }), open: !isMade } as Value
  const pairs = membersOf(args[0]).size > 0 ? [...membersOf(args[0])] : pairsIn(args[0])
  const others = itemsOf(args[0]).flatMap((pair) => (isUnnamed(pair) ? [pair.items[1]] : []))
  const made = object([...pairs, ...named])
  if (others.length === 0) return made
  return made.members.size > 0 ? { ...made, open: true } : { ...made, each: eitherOf(others) }
}

/** `User.query.get(1)`, `session.query(User).all()` */
const entity = (call: Call): Value => {
  const { self } = call
  const one = self?.is === 'outside' && self.data ? (self.data as Value) : self
  // `select(func.count()).select_from(Order)`
  if (one?.is === 'outside' && /\bfunc\.count\(\)$/.test(one.path)) return shaped(integer)
  return one?.is === 'type' ? instanceOf(one) : one?.is === 'instance' ? one : unknown
}
const instanceOf = ({ code, module }: Located<'type'>): Located<'instance'> => ({
  is: 'instance',
  typed: { type: { is: 'named', name: code.name, of: [] }, module },
})
const query: Native = ({ args, self }) => ({ is: 'outside', path: 'sql.Query', data: args[0] ?? self })
const one: Native = (call) => entity(call)
const pageOfQuery: Native = (call) =>
  object([
    ['items', many(call) ?? unknown],
    ...['total', 'page', 'pages', 'per_page'].map((name) => [name, shaped(integer)] as const),
    ...['has_next', 'has_prev'].map((name) => [name, shaped(boolean)] as const),
  ])
const oneOrMissing: Native = (call) => {
  call.tracer.contract.replies.push({ status: '404' })
  return entity(call)
}
const byKey: Native = ({ args }) => (args[0]?.is === 'type' ? instanceOf(args[0]) : unknown)
const many: Native = (call) => list([entity(call)], true)

/** What older versions wrap into `.data` and `.errors` */
const dumped = 'marshmallow.dumped'
const problems: JsonObject = { type: 'object', additionalProperties: { type: 'array', items: string } }

/** One that is made of a class: `UserSchema(many=True, only=['id', 'name'])` */
const madeSchema = 'marshmallow.schema'
const makeSchema: Native = (call) => outside(madeSchema, { data: call })

/** `def __init__(self, view=None, **more): if view: more['only'] = views[view]`, where it was given something for that */
function choosesFields({ self, args, named, tracer, module }: Call): boolean {
  const maker = oneOf(tracer.member(self ?? unknown, '__init__', module))
  if (maker.is !== 'function') return false
  const own = maker.code.parameters.filter(({ rest }) => !rest)
  const isGiven = args.length > 0 || own.some(({ name, value }) => named.has(name) || !value)
  return isGiven || maker.code.body.some((one) => one.is === 'set' || one.is === 'let')
}

/** `only=['id', 'name']`, `exclude=['owner']`: these are names in the code. */
function partOf(
  tracer: Tracing,
  of: Value | undefined,
  schema: JsonObject,
  named: Call['named'],
): JsonObject {
  const type = oneOf(of)
  const field = (name: string) =>
    type.is === 'type' ? type.code.fields.find((one) => one.name === name) : undefined
  const sentAs = (name: string) => {
    const { value } = field(name) ?? {}
    return plain(value?.is === 'call' ? namedArgument(value.args, 'data_key') : undefined) ?? name
  }
  const [only, excluded] = ['only', 'exclude'].map((name) =>
    itemsOf(named.get(name)).flatMap((item) => {
      const said = plainTextOf(item)
      return said === undefined ? [] : [`${sentAs(said)}`]
    }),
  )
  if (only!.length + excluded!.length === 0) return schema
  const isLeft = (name: unknown) =>
    (only!.length === 0 || only!.includes(`${name}`)) && !excluded!.includes(`${name}`)
  const cut = (whole: JsonObject): JsonObject => ({
    ...whole,
    properties: Object.fromEntries(
      Object.entries(recordOf(whole.properties)).filter(([name]) => isLeft(name)),
    ),
    required: listOf(whole.required).filter(isLeft),
  })
  const whole = schemasOf(tracer).resolved(schema)
  const taken = sentFor(whole)
  return taken === whole ? cut(whole) : withSent(cut(whole), cut(taken))
}

/** What it checks, or writes, of one thing; undefined where the program changes that as it goes. */
export function schemaOfMade(one: Value): JsonObject | undefined {
  if (one.is !== 'outside' || one.path !== madeSchema) return undefined
  const call = one.data as Call
  const { self, named, tracer } = call
  const schemas = schemasOf(tracer)
  const part = partOf(tracer, self, schemas.ofValue(self), named)
  const sent = isTrue(named.get('partial')) ? schemas.partial(part) : part
  return choosesFields(call) ? { ...schemas.resolved(sent), 'x-discovery-incomplete': ['properties'] } : sent
}

/** `schema.load(request.json)` checks what comes, `schema.dump(user)` writes what goes. */
const schemaFor = (call: Call): JsonObject => {
  const self = oneOf(call.self)
  const made = self.is === 'outside' && self.path === madeSchema ? (self.data as Call).named : undefined
  const schema = schemaOfMade(self) ?? schemasOf(call.tracer).ofValue(self)
  const isMany = isTrue(made?.get('many')) || isTrue(call.named.get('many'))
  return isMany ? { type: 'array', items: schema } : schema
}

/** `filters.load(request.args)` tells each parameter by its name. */
function loaded(call: Call): Value {
  const sent = oneOf(call.args[0])
  const schema = schemaFor(call)
  if (sent.is !== 'input' || !sent.input.usual) return checked(sent, schema)
  const schemas = schemasOf(call.tracer)
  const whole = schemas.resolved(schema)
  // A hook makes objects of `?kind=sms&kind=email`, as a query has none.
  const plain = Object.entries(recordOf(whole.properties)).map(([name, one]): [string, JsonObject] => {
    const { items, ...said } = recordOf(one)
    const isOfObjects = Boolean(recordOf(schemas.resolved(recordOf(items))).properties)
    return [name, isOfObjects ? { ...said, items: { type: 'string' } } : recordOf(one)]
  })
  return checked(sent, { ...whole, properties: Object.fromEntries(plain) })
}

/** Data that was sent has no more than that; things of the program have all fields. */
function dumpedBy(call: Call): JsonObject {
  const schema = schemaFor(call)
  const whole = schemasOf(call.tracer).resolved(schema)
  const asked = askedIn(whole)
  return oneOf(call.args[0]).is === 'shaped' && asked.length < listOf(whole.required).length
    ? { ...whole, required: asked }
    : schema
}

const sessions = [
  'flask_sqlalchemy.SQLAlchemy().session',
  'sqlalchemy.orm.Session',
  'sqlalchemy.ext.asyncio.AsyncSession',
  'sqlmodel.Session',
  'sqlmodel.ext.asyncio.session.AsyncSession',
]
const autoSchemas = ['marshmallow_sqlalchemy', 'flask_marshmallow.Marshmallow()'].flatMap((home) =>
  ['SQLAlchemyAutoSchema', 'ModelSchema'].map((name) => `${home}.${name}`),
)

/** `partial(app.register_blueprint, api)` is that function with a part of what it takes. */
export const partly = 'functools.partially'
const partial: Native = (call) => outside(partly, { data: call })

const partially: Native = ({ tracer, data, args, named, module, line }) => {
  const { args: given, named: givenNames } = data as Call
  const [to = unknown, ...first] = given
  const all = { args: [...first, ...args], named: new Map([...givenNames, ...named]) }
  return tracer.invoke(to, { tracer, module, line, self: undefined, types: [], ...all })
}

/** `type('Users', (ListModelMixin, GenericViewSet), {'queryset': users})` makes a class. */
const classOf: Native = ({ args: [name, bases, own], module, line, tracer }) => {
  // `type(order)`
  const typed = name?.is === 'object' ? name.type : name?.is === 'instance' ? name.typed : undefined
  const meaning = typed && !bases ? tracer.meanings.of(typed) : undefined
  if (meaning?.is === 'defined')
    return { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
  if (!own) return unknown
  const above = itemsOf(bases).flatMap((one) => {
    const known = one.is === 'type' ? one.code.name : one.is === 'outside' ? one.path.split('.').at(-1) : ''
    return known ? [namedType(known)] : []
  })
  const code: TypeCode = {
    sort: 'class',
    name: plainTextOf(name) ?? 'type',
    parameters: [],
    bases: above,
    fields: [],
    methods: [],
    inner: [],
    marks: [],
    line,
    lastLine: line,
  }
  return { is: 'type', code, module, statics: new Map(membersOf(own)) }
}

/** Names of headers and cookies are the same in most installations: those of an example will do. */
const isNameOfPart = /HEADER|COOKIE/

/** A setting that whoever runs the program has to choose. */
function withoutDefault({ program }: Call['tracer'], name: Value | undefined): Value {
  const key = textOf(name) ?? 'value'
  return text((isNameOfPart.test(key) && saidInExamples(program.settings, key)) || hole(key))
}

export const pythonLibrary: Knowledge = {
  derived: {
    ...each(autoSchemas.join(' '), (type, own, tracer) =>
      withHooks(type, allWritten(modelSerializer(type, own, tracer)), tracer),
    ),
    ...each('marshmallow.Schema flask_marshmallow.Marshmallow().Schema apiflask.Schema', ((
      type,
      own,
      tracer,
    ) => withHooks(type, withoutSecrets(allWritten(own)), tracer)) as Derived),
  },
  calls: {
    // `return value.strftime('%Y-%m-%d')`
    ...methodsOf(
      [storedPath],
      each('strftime isoformat lower upper strip', () => shaped(string)),
    ),
    'functools.partial': partial,
    [partly]: partially,
    'functools.wraps': ({ args }) => outside('functools.wraps()', { self: oneOf(args[0]) }),
    'functools.wraps()': ({ self, args: [wrapper] }) =>
      wrapper?.is === 'function' && self?.is === 'function' ? { ...wrapper, wraps: self } : wrapper,
    // `api_prefix: str = Field('/api', env='API_PREFIX')`
    ...each('pydantic.Field dataclasses.field', (({ tracer, module, args, named }) => {
      const make = named.get('default_factory')
      return args[0] ?? named.get('default') ?? (make ? tracer.call(make, [], module) : unknown)
    }) as Native),
    // What a settings file says unless the environment does.
    ...each(
      'decouple.config environ.Env() environ.Env().str environ.Env().bool environs.Env() environs.Env().str environs.Env().bool starlette.config.Config()',
      (({ args: [name, usual], named, tracer }) =>
        named.get('default') ?? usual ?? withoutDefault(tracer, name)) as Native,
    ),
    ...each(
      'os.getenv os.environ.get',
      (({ args: [name, usual], tracer }) => usual ?? withoutDefault(tracer, name)) as Native,
    ),
    ...each('int', becomes(integer)),
    // `float(data.get('price', 0))`
    float: (call) => {
      const one = oneOf(call.args[0])
      if (one.is === 'input' && !one.input.isDeclared && one.input.schema?.type === 'integer')
        one.input.schema = { ...one.input.schema, ...number }
      return becomes(number)(call)
    },
    // `bool(request.GET.get('all'))` holds for any text of an address, also for `false`.
    bool: (call) => {
      const one = oneOf(call.args[0])
      const { members } = call.tracer.contract.query
      return one.is === 'input' && [...members.values()].includes(one.input)
        ? shaped(boolean)
        : becomes(boolean)(call)
    },
    // Types are values here: `response_model=list[User]`.
    ...each('list[] List[] typing.List[] set[] Sequence[] typing.Sequence[]', (({ args }) =>
      list(args.map(basic), true)) as Native),
    ...each('Annotated[] typing.Annotated[] RootModel[] pydantic.RootModel[]', (({ args }) =>
      basic(itemsOf(args[0])[0] ?? args[0])) as Native),
    ...each('Optional[] typing.Optional[]', (({ args, tracer }) =>
      shaped(orNull(schemasOf(tracer).ofValue(basic(args[0]))))) as Native),
    ...each('cast typing.cast', (({ args }) => args[1]) as Native),
    ...each('Union[] typing.Union[]', (({ args }) => eitherOf(itemsOf(args[0]))) as Native),
    ...each('Literal[] typing.Literal[]', (({ args: [said = unknown] }) =>
      shaped(choicesIn(said.is === 'list' ? said : list([said])))) as Native),
    ...each('dict[] Dict[] typing.Dict[]', (({ args }) => ({
      is: 'object',
      members: new Map(),
      each: basic(itemsOf(args[0]).at(-1)),
    })) as Native),
    len: () => shaped(integer),
    // `min(request.args.get('many', 10, type=int), 100)`
    ...each('min max', (({ args }) =>
      args.length > 1 && args.some((one) => one.is === 'constant' && Number.isInteger(one.value))
        ? shaped(integer)
        : undefined) as Native),
    ...each('dict OrderedDict collections.OrderedDict', dictionary),
    'dict of some': (call) => {
      const made = dictionary(call)
      return made?.is === 'object' ? { ...made, optional: new Set(made.members.keys()) } : made
    },
    // `by_owner.setdefault(car.owner_id, []).append(car)`
    // Of a dictionary with computed keys, these stand for any number of them.
    'object.keys': ({ self }) => (eachIn(self) ? list([shaped(string)], true) : list(keysOf(self))),
    'object.items': ({ self }) => {
      const one = eachIn(self)
      return one ? list([list([shaped(string), one])], true) : entriesOf(self)
    },
    'object.setdefault': ({ self, args: [key, usual = unknown] }) => {
      const one = oneOf(self)
      if (one.is !== 'object') return undefined
      const name = plainTextOf(key)
      const known = name === undefined ? one.each : one.members.get(name)
      if (known) return known
      if (name !== undefined) one.members.set(name, usual)
      else if (one.members.size === 0) one.each = usual
      else one.open = true
      return usual
    },
    'collections.defaultdict': ({ args: [make], tracer, module }) => {
      const one = oneOf(make)
      const kind = one.is === 'outside' ? one.path : ''
      const usual = kind === 'int' ? shaped(integer) : make && tracer.call(make, [], module)
      return { ...object([]), ...(usual && { each: kind === 'dict' ? object([]) : usual }) }
    },
    type: classOf,
    // `data = request.data.copy()` is still what was sent.
    ...each('input.copy input.dict input.to_dict', (({ self }) => self) as Native),
    ...each('copy.copy copy.deepcopy', (({ args }) => args[0]) as Native),
    ...each('list tuple set frozenset sorted reversed', (({ args: [all = list([])] }) =>
      isWholeMap(all) ? list(keysOf(all)) : all) as Native),
    map: ({ args: [change = unknown, ...lists], tracer, module }) =>
      list(tracer.itemsOf(lists[0] ?? unknown).map((item) => tracer.call(change, [item], module))),
    // `filter(None, parts)` leaves out what is nothing.
    filter: ({ args: [test, over = unknown], tracer }) => {
      const isNothing = (one: Value) => (one.is === 'constant' ? !one.value : one.is === 'text' && !one.text)
      const items = tracer.itemsOf(over)
      const isPlain = test?.is === 'constant' && test.value === null
      return list(isPlain ? items.filter((one) => !isNothing(one)) : items, !isPlain)
    },
    // Each member of an enumeration is another one.
    'enum.auto': ({ line }) => ({ is: 'constant', value: line, isSure: true }),
    ...each('enumerate', (({ args, tracer }) =>
      list(tracer.itemsOf(args[0] ?? unknown).map((item) => list([shaped(integer), item])))) as Native),
    ...each('datetime.datetime.now datetime.datetime.utcnow datetime.now datetime.utcnow', () =>
      shaped(format('date-time')),
    ),
    ...each('uuid.uuid4', () => shaped(format('uuid'))),
    ...methodsOf(
      [
        ...['marshmallow.fields', 'webargs.fields', 'apiflask.fields', 'flask_marshmallow.fields', 'ma'],
        // `from flask_marshmallow.fields import fields`
        'flask_marshmallow.fields.fields',
        ...['flask_restx.fields', 'flask_restplus.fields', 'flask_restful.fields'],
      ],
      fields(false),
    ),
    ...methodsOf(
      [
        'rest_framework.serializers',
        'rest_framework.fields',
        'rest_framework.relations',
        'serializers',
        'django.forms',
      ],
      fields(true),
    ),
    ...each('marshmallow_sqlalchemy.auto_field flask_marshmallow.Marshmallow().auto_field', autoField),
    ...methodsOf(['marshmallow.Schema', 'flask_marshmallow.Marshmallow().Schema', ...autoSchemas], {
      new: makeSchema,
    }),
    ...methodsOf(
      [madeSchema, 'marshmallow.Schema', 'flask_marshmallow.Marshmallow().Schema', ...autoSchemas],
      {
        load: loaded,
        loads: (call) =>
          loaded({ ...call, args: [readAsJson(call.args[0], call.tracer.contract) ?? unknown] }),
        // What it returns are messages, by the names of fields.
        validate: (call) => {
          loaded(call)
          return shaped({ type: 'object' })
        },
        dump: (call) => shapeValue(dumped, new Shape(dumpedBy(call))),
        jsonify: (call) => shaped(schemaFor(call)),
      },
    ),
    ...each(
      'flask_sqlalchemy.SQLAlchemy().session.query sqlalchemy.orm.Session.query sqlalchemy.orm.Session().query',
      query,
    ),
    ...methodsOf(['sql.Query', 'flask_sqlalchemy.SQLAlchemy().Model.query'], {
      ...each('get first one one_or_none scalar scalar_one scalar_one_or_none', one),
      ...each('get_or_404 first_or_404 one_or_404', oneOrMissing),
      ...each('all fetchall', many),
      paginate: pageOfQuery,
      ...each(
        'filter filter_by order_by group_by limit offset options join outerjoin distinct where scalars unique select_from',
        ({ self }: Call) => self,
      ),
      count: () => shaped(integer),
    }),
    ...each('sqlalchemy.select sqlmodel.select flask_sqlalchemy.SQLAlchemy().select', query),
    ...methodsOf(sessions, {
      get: byKey,
      // What is asked of a session is a question already.
      ...each('execute scalars exec', (({ args }) => args[0]) as Native),
      scalar: ({ args, ...call }) => one({ ...call, args, self: args[0] }),
    }),
    // `user.orders.select()`, where `orders: WriteOnlyMapped[Order]`
    ...each('list.select any.select', (({ tracer, self = unknown }) => {
      const [item] = self.is === 'list' || self.is === 'instance' ? tracer.itemsOf(self) : []
      return item?.is === 'instance' ? outside('sql.Query', { data: item }) : undefined
    }) as Native),
    'flask_sqlalchemy.SQLAlchemy().paginate': (call) => pageOfQuery({ ...call, self: call.args[0] }),
    ...each('flask_sqlalchemy.SQLAlchemy().first_or_404 flask_sqlalchemy.SQLAlchemy().one_or_404', ((call) =>
      oneOrMissing({ ...call, self: call.args[0] })) as Native),
    'flask_sqlalchemy.SQLAlchemy().get_or_404': (call) => {
      call.tracer.contract.replies.push({ status: '404' })
      return byKey(call)
    },
    // `rows: str = OwnSchema().dump(all)`: what a schema of a package writes is no text.
    'any.dump': () => shaped({ ...open }),
    ...each('any.isoformat any.humanize any.strftime', () => shaped(string)),
    'any.format': ({ self }) => self ?? unknown,
    isinstance: ({ tracer, args: [one, type] }) => isOfType(tracer, one, type),
    ...methodCalls,
    print: () => constant(null),
  },
  members: {
    [`${dumped}.data`]: (self) => Shape.in(self)?.value,
    [`${dumped}.errors`]: () => shaped(problems),
    ...each('type.__name__ function.__name__', (self: Value) =>
      self.is === 'type' || self.is === 'function' ? text(self.code.name) : unknown,
    ),
    'function.__module__': (self) => {
      const name = self.is === 'function' && plainTextOf(self.scope.module.scope.names.get('__name__'))
      return name ? sure(name) : unknown
    },
    // `order.created_at.timestamp` of Arrow, and the parts of a day
    ...each('column.timestamp shaped.timestamp', (self: Value) =>
      /^date/.test(`${(Shape.in(self)?.schema ?? (self.is === 'shaped' ? self.schema : {})).format}`)
        ? shaped(integer)
        : undefined,
    ),
    // `Version.V2.value`
    ...each('text.value constant.value', (self: Value) => self),
    'flask_sqlalchemy.SQLAlchemy().Model.query': (self) => ({ is: 'outside', path: 'sql.Query', data: self }),
  },
}
