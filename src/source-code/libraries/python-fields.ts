/*
 * Turns the calls that make serializer fields into JSON schemas while a Python program is traced.
 * The natives in `ready` pick a base schema by the name of the field class, and most hand it to
 * `field`, which reads the keyword arguments and returns a `field` value with a Shape: the schema,
 * and whether the field is optional. `fields` adds a `.new` entry beside each name, made by
 * `ownField`, which follows the writing and reading methods of a class of the program before it
 * falls back to the usual field. `pythonFields` registers the table twice, since Marshmallow's
 * fields are optional unless `required` is set, while those of the REST framework are needed
 * unless something says otherwise.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { Shape, shapeValue } from '../program/shape'
import { isVague } from '../program/vague'
import {
  allOf,
  instanceOf,
  isTrue,
  type Located,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../program/values'
import { anything, binary, boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { partOf, schemaOfMade } from './python-marshmallow'
import { choicesIn, given, mayBeNull, numberIn } from './python-options'
import { documentedField } from './python-spectacular'

/** A field of a serializer: of Marshmallow or of the REST framework of Django. */
export const field =
  (schema: JsonObject, isNeeded: boolean): Native =>
  ({ named, args }) => {
    const needed = named.get('required')
    // `minLength` and `maxLength` speak of texts in JSON Schema, so a list with `min_length=1`
    // gets neither of them. The `|| undefined` at the end of both flags turns a false into
    // undefined: no flag is passed on as false.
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
    // The choices are the first argument of the first validator whose path has `.OneOf` in it.
    // They count only where `choices` is not named itself.
    const oneOfThese = validator.find((one) => one.is === 'outside' && /\.OneOf\b/.test(one.path))
    const picked = oneOfThese?.is === 'outside' ? oneOfThese.args?.[0] : undefined
    // Later spreads win, so the arguments of the call stand above the base schema. A positional
    // list is read only for schemas with `isChoice`: `ChoiceField(['a', 'b'])` gets its choices
    // from there, while the first argument of other fields means something else.
    const said = {
      ...schema,
      ...choicesIn(named.get('choices') ?? picked ?? (schema.isChoice ? args[0] : undefined)),
      ...limits,
    }
    // `isChoice` is a note from `ready` to this method and no word of JSON Schema, so it must not
    // get out. `said` is a fresh object: deleting here leaves `schema` as it is, which the next
    // call of the same native needs.
    delete said.isChoice
    // A written `required` decides alone: `required=True` is needed even beside a `default`.
    // Without it, `isNeeded` decides, and there a read-only field or one with a `default` is still
    // optional. Only the presence of `default` is asked, so `default=None` counts too.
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
  // What is no text, or an empty one, goes back as it came: a class or a schema that is already
  // made needs no search by name.
  if (!name) return said
  const around = [...module.types.values()].find(({ code }) => code.line <= line && line <= code.lastLine)
  // `'self'` means the class in whose lines the call stands; other names are looked up as types
  // from this module on. Both end in `unknown` if nothing is found.
  return name === 'self' ? (around ?? unknown) : (tracer.names.find(module, name, 'type') ?? unknown)
}

const nested =
  (isNeeded: boolean): Native =>
  (call) => {
    const { args, named } = call
    const said = namedSchema(call, args[0])
    // `Nested(OwnerSchema(only=['id']))` holds a schema that is already made, whose own arguments
    // `schemaOfMade` reads; a mere class goes on to `ofValue`. After that, `only` and `exclude` of
    // the `Nested` call cut what is left, and `many` wraps it last, since the cut needs the
    // properties of one item.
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
    // The schema is resolved first, since a mere reference to a named schema has no properties to
    // pluck from.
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
  // A text names a method of the class around the call, so `Method('get_total')` is looked up on
  // an instance of that class. A lambda or a function is taken itself.
  const own = name && owner ? oneOf(tracer.member(instanceOf(owner), name, module)) : said
  // An annotated return type goes first. Only without one, or with a vague one, is the function
  // traced, and then with no arguments, so that what depends on its parameter may stay untold.
  const schema =
    own.is === 'function' && own.code.returns && !isVague(own.code.returns)
      ? schemasOf(tracer).ofType({ type: own.code.returns, module: own.scope.module })
      : own.is === 'function'
        ? schemasOf(tracer).ofValue(tracer.call(own, [], module))
        : {}
  // An empty schema or a bare null means here that tracing could not tell the type, so the field
  // is marked as incomplete.
  const isOpen = isEmpty(schema) || schema.type === 'null'
  // A `deserialize` or a second argument, as in `Method('get_total', 'load_total')`, makes the
  // field part of requests too. Without these it becomes read-only.
  const isTaken = named.has('deserialize') || args.length > 1
  return field({ ...(isOpen ? open : schema), ...(!isTaken && { readOnly: true }) }, false)(call)
}

const listField =
  (isNeeded: boolean): Native =>
  (call) => {
    const said = oneOf(call.args[0] ?? call.named.get('child') ?? call.named.get('cls_or_instance'))
    // `fields.List(fields.String)`, without brackets
    const isBare = said.is === 'outside' && said.data === undefined && /\bfields\.\w+$/.test(said.path)
    // A bare class has no shape before it is made, so it is called here without arguments, as if
    // `fields.String()` stood there. Where no shape comes out, `items` is `{}`, which accepts
    // anything.
    const items = Shape.in(isBare ? call.tracer.call(said, [], call.module) : said)?.schema ?? {}
    return field({ type: 'array', items }, isNeeded)(call)
  }

/** `class PriceField(DecimalField)` takes what that does, unless it writes and reads it in its own way. */
const fields = (isNeeded: boolean): Record<string, Native> => {
  const known = ready(isNeeded)
  // `DecimalField` stays as it is, and `DecimalField.new` wraps the same native, which is then the
  // usual one that `ownField` falls back to.
  const own = Object.entries(known).map(([name, one]) => [`${name}.new`, ownField(one, isNeeded)])
  return { ...known, ...Object.fromEntries(own) }
}

/** What a field is given to write. */
const storedPath = 'rest_framework.stored'

/**
 * There is just this one object, and `ownField` compares by identity: when a method hands back
 * this very value, it has changed nothing. A new value for each call would break that check.
 */
const stored = outside(storedPath)

/** Arguments are mostly kept under their names: `self.serializer = serializer`. */
const madeField = ({ self, named, args, tracer, module }: Call): Value => {
  const type = oneOf(self)
  if (type.is !== 'type') return unknown
  const maker = oneOf(tracer.member(type, '__init__', module))
  const names = maker.is === 'function' ? maker.code.parameters.map(({ name }) => name) : []
  // Arguments by place get the name of the parameter at that place. With the parameters `a` and
  // `b`, three values are kept under `a`, `b` and `2`, so none is lost where names run out.
  const inOrder = args.map((value, place): [string, Value] => [names[place] ?? `${place}`, value])
  return { ...object([...inOrder, ...named]), type: instanceOf(type).typed }
}

/** `def __init__(self, *args, allow_none=True, **kwargs)` */
function withUsual({ tracer, self = unknown, module, named }: Call): ReadonlyMap<string, Value> {
  const maker = oneOf(tracer.member(self, '__init__', module))
  const told = maker.is === 'function' ? maker.code.parameters : []
  // Only defaults that are constants count, and only those of `allow_none`, `allow_null` and
  // `required`.
  const usual = told.flatMap(({ name, value }): [string, Value][] =>
    /^(?:allow_n(?:one|ull)|required)$/.test(name) && value?.is === 'constant' ? [[name, value]] : [],
  )
  // What the call says comes last in the map and wins: `allow_none=False` at the call stands above
  // `allow_none=True` in the signature.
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
  // The usual field stays where `_serialize` tells nothing new: no schema, only null, or the type
  // that the base has already. So a text field that merely changes its text keeps the limits and
  // formats that the base knows.
  if (isEmpty(written) || written.type === 'null' || written.type === taking.type) return base
  // With a `_deserialize` of its own and a base without a schema, nothing tells what it accepts,
  // which `open` says. Otherwise the schema of the base stands for what is taken.
  const asked = taken?.is === 'function' && isEmpty(taking) ? open : taking
  return field(withSent(written, asked), false)(call)
}

/**
 * The order of the questions decides. A `_serialize` leads to the way of Marshmallow. Without a
 * `to_representation`, the schema documented on the class is used, or else the usual field. With
 * one, the method is followed, and the documented schema helps only where that tells nothing.
 */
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
    // The method runs on an instance that holds the arguments of this call, so `self.labels` gives
    // what was passed in. It is handed a value of the choices where these are known, and `stored`
    // otherwise.
    const writtenBy = (one: Located<'function'>) =>
      tracer.call({ ...one, self: made }, [picked ? shaped(picked) : stored], module)
    const schemaOf = (one: Located<'function'>) =>
      one.code.returns && !isVague(one.code.returns)
        ? schemas.ofType({ type: one.code.returns, module: one.scope.module })
        : schemas.ofValue(writtenBy(one))
    const one = picked ? withTexts(schemaOf(shown)) : schemaOf(shown)
    const isMany = isTrue(named.get('many'))
    const isOpen = isEmpty(one) || one.type === 'null'
    // Documentation steps in only after tracing failed: what the code itself shows goes first.
    if (isOpen && documented) return field(documented, isNeeded)(call)
    const base = usual(call)
    const taking = Shape.in(base)?.schema ?? {}
    // With the same type as the base, the base knows more, such as a format or limits. The check
    // for undefined keeps two schemas without a type from passing as equal, and with `many` the
    // result is a list of these, so the base would not fit.
    if (one.type !== undefined && one.type === taking.type && !isMany) return base
    // `return value`: as the model says
    if (isEmpty(one) && oneOf(writtenBy(shown)) === stored) return field({}, isNeeded)(call)
    const written = isOpen ? open : isMany ? { type: 'array', items: one } : one
    // One schema is enough if the field is only read, or if both methods lead to the same JSON
    // text, in which the order of keys counts too. An open schema never counts as the same by that
    // comparison.
    const isSame =
      isTrue(named.get('read_only')) ||
      (!isOpen && taken?.is === 'function' && JSON.stringify(schemaOf(taken)) === JSON.stringify(one))
    // With a `to_internal_value` of its own the field takes one of the choices, or something
    // unknown if there are none. With `many` and no such method anything goes, as the schema of
    // the base is that of a single item.
    const asked = taken?.is === 'function' ? (picked ?? open) : isMany ? {} : taking
    // Choices are those of what it takes.
    const others = new Map([...named].filter(([name]) => name !== 'choices'))
    // If `choices` were still among the arguments, `field` would lay their `enum` over the whole
    // schema, and so over what is written as well.
    return field(isSame ? written : withSent(written, asked), isNeeded)({ ...call, named: others })
  }

/** `class Status(ChoiceSet): CHOICES = [('on', 'On'), …]`, and `ChoiceField(choices=Status)` that tells them apart. */
function pickedFrom({ tracer, named, module }: Call): JsonObject | undefined {
  const said = oneOf(named.get('choices'))
  const listed = said.is === 'type' ? tracer.member(said, 'CHOICES', module) : said
  const { enum: all } = choicesIn(listed)
  // The type is given only if all choices are texts: `'on'` and `'off'` get it beside their
  // `enum`, while `1` and `'on'` together get the `enum` alone.
  return all ? { ...(listOf(all).every((one) => typeof one === 'string') && string), enum: all } : undefined
}

/** `{'value': value, 'label': self.labels[value]}`: what stands beside a choice is its name. */
const withTexts = (schema: JsonObject): JsonObject => {
  const parts = Object.entries(recordOf(schema.properties))
  const named = parts.map(([name, one]) => [name, isEmpty(one) ? string : one] as const)
  // Only parts of which nothing is known become texts, so `value` keeps the schema of the choices
  // and `label` turns into a string. A schema without properties goes back untouched.
  return parts.length > 0 ? { ...schema, properties: Object.fromEntries(named) } : schema
}

/**
 * Says that the type is not known. An empty schema would claim something else, namely that any
 * value is fine.
 */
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
    // Without the argument the `decimal` format stays. Only a `coerce_to_string` that is given and
    // not true leads to a plain number.
    return field(said && !isTrue(said) ? number : format('decimal'), isNeeded)(call)
  }

/** `DictField(child=IntegerField())` */
const mapField =
  (isNeeded: boolean): Native =>
  (call) => {
    const { named, args, tracer, module } = call
    // Marshmallow's `Dict(keys, values)` has its values in second place. Its keys are not read,
    // since names in a JSON object are texts anyway.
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
    // The choices belong to the items here. Left among the arguments, they would reach `field` and
    // give the array itself an `enum` of single values, which no list fulfils.
    const others = new Map([...named].filter(([name]) => name !== 'choices'))
    return field({ type: 'array', items }, isNeeded)({ ...call, named: others })
  }

/** `DateTimeField(format='%d.%m.%Y')` writes a text of its own kind. */
const timeField =
  (kind: string, isNeeded: boolean): Native =>
  (call) => {
    // Only a format with a `%` counts as an own one: `'%d.%m.%Y'` writes a plain text, while
    // requests keep the standard format. A name such as `'iso-8601'` has no `%` and changes
    // nothing.
    const isOwn = plainTextOf(call.named.get('format'))?.includes('%') === true
    return field(isOwn ? withSent(string, format(kind)) : format(kind), isNeeded)(call)
  }

/**
 * Runs while `pythonFields` is being built, so natives that it names directly, such as
 * `computedField`, must be declared above that constant. Entries that pass `false` by hand are
 * fields of answers only, which no request needs. `HiddenField` and `ReadOnlyField` go past
 * `field`, so their arguments are not read.
 */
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

/**
 * Fulfilled by no value at all, since `{}` accepts everything and `not` turns that around.
 */
const hiddenField: JsonObject = { not: {} }

/** The fields of serializers: of Marshmallow, and of the REST framework of Django. */
export const pythonFields: Knowledge = {
  calls: {
    // `return value.strftime('%Y-%m-%d')`
    ...methodsOf(
      [storedPath],
      each('strftime isoformat lower upper strip', () => shaped(string)),
    ),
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
  },
}
