/*
 * Tells what Marshmallow schemas check in requests and what they write in answers. Making a schema
 * gives a `marshmallow.schema` value that merely keeps its call, and `schemaOfMade` reads the
 * arguments from it once a method such as `load` or `dump` is traced. `schemaFor` then settles
 * `partial` and `many`; `loaded` checks the input against the result, and `dumpedBy` fits it to
 * the data that is written. The schemas of the classes themselves come from `derived`, where
 * `withHooks` adds what their hooks change.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import {
  type Call,
  type Derived,
  type Knowledge,
  methodsOf,
  type Native,
  type Tracing,
} from '../program/natives'
import { checked, Shape, shapeValue } from '../program/shape'
import { isTrue, itemsOf, oneOf, outside, plainTextOf, shaped, unknown, type Value } from '../program/values'
import { each, namedArgument, plain, string } from '../types/basics'
import { orNull } from '../types/combined'
import { allWritten, askedIn, sentFor, withoutSecrets, withSent } from '../types/given'
import { nameOfSchema } from '../types/named-schemas'
import { schemasOf } from '../types/schemas'
import { readAsJson } from './python-bodies'
import { withHooks } from './python-marshmallow-hooks'
import { modelSerializer } from './python-model-serializers'

/** What older versions wrap into `.data` and `.errors` */
const dumped = 'marshmallow.dumped'

/**
 * Each field has a list of messages, as in `{"email": ["Not a valid email address."]}`.
 */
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
export function partOf(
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
    // `only` and `exclude` use the names of the code, while properties have the names that are
    // sent. With `user_id = Int(data_key='userId')`, `only=['user_id']` has to keep `userId`.
    // Without a `data_key` both names are the same.
    return plain(value?.is === 'call' ? namedArgument(value.args, 'data_key') : undefined) ?? name
  }
  const [only, excluded] = ['only', 'exclude'].map((name) =>
    itemsOf(named.get(name)).flatMap((item) => {
      const said = plainTextOf(item)
      return said === undefined ? [] : [`${sentAs(said)}`]
    }),
  )
  // With nothing to cut, the schema goes back as it came, so a reference stays a reference.
  // Further down it is resolved, and the result is a copy with its own properties.
  if (only!.length + excluded!.length === 0) return schema
  // An empty `only` sets no limit, and `exclude` is stronger: a name in both lists is left out.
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
  // What is taken may differ from what is written, and then both have to be cut. The same object
  // from `sentFor` means that one schema serves both ways.
  return taken === whole ? cut(whole) : withSent(cut(whole), cut(taken))
}

/** What it checks, or writes, of one thing; undefined where the program changes that as it goes. */
export function schemaOfMade(one: Value): JsonObject | undefined {
  if (one.is !== 'outside' || one.path !== madeSchema) return undefined
  const call = one.data as Call
  const { self, named, tracer } = call
  const schemas = schemasOf(tracer)
  const part = partOf(tracer, self, schemas.ofValue(self), named)
  // `partial` comes after the cut, so it works on the fields that are left.
  const sent = isTrue(named.get('partial')) ? schemas.partial(part) : part
  return choosesFields(call) ? { ...schemas.resolved(sent), 'x-discovery-incomplete': ['properties'] } : sent
}

/** `schema.load(request.json)` checks what comes, `schema.dump(user)` writes what goes. */
const schemaFor = (call: Call): JsonObject => {
  const self = oneOf(call.self)
  const made = self.is === 'outside' && self.path === madeSchema ? (self.data as Call).named : undefined
  const schemas = schemasOf(call.tracer)
  const whole = schemaOfMade(self) ?? schemas.ofValue(self)
  const schema = isTrue(call.named.get('partial')) ? schemas.partial(whole) : whole
  // `many` may be said on making the schema or at the call: `UserSchema(many=True).dump(users)`
  // and `UserSchema().dump(users, many=True)` both give an array. A `partial` from the making is
  // in `whole` already, so only that of the call is added above.
  const isMany = isTrue(made?.get('many')) || isTrue(call.named.get('many'))
  return isMany ? { type: 'array', items: schema } : schema
}

/** `filters.load(request.args)` tells each parameter by its name. */
function loaded(call: Call): Value {
  const sent = oneOf(call.args[0])
  const schema = schemaFor(call)
  // Only an input with `usual` set has its properties looked through below; everything else is
  // checked against the schema as it is, references included.
  if (sent.is !== 'input' || !sent.input.usual) return checked(sent, schema)
  const schemas = schemasOf(call.tracer)
  const whole = schemas.resolved(schema)
  // A hook makes objects of `?kind=sms&kind=email`, as a query has none.
  const plain = Object.entries(recordOf(whole.properties)).map(([name, one]): [string, JsonObject] => {
    const { items, ...said } = recordOf(one)
    const isOfObjects = Boolean(recordOf(schemas.resolved(recordOf(items))).properties)
    // Only the items are exchanged for texts; what else the property says, such as a description,
    // stays. Properties that are no lists of objects go through unchanged.
    return [name, isOfObjects ? { ...said, items: { type: 'string' } } : recordOf(one)]
  })
  return checked(sent, { ...whole, properties: Object.fromEntries(plain) })
}

/** Data that was sent has no more than that; things of the program have all fields. */
function dumpedBy(call: Call): JsonObject {
  const schema = schemaFor(call)
  const whole = schemasOf(call.tracer).resolved(schema)
  const asked = askedIn(whole)
  // If the data is itself known by a schema and `askedIn` names fewer fields than the answer
  // requires, the shorter list is used: with three required and two asked for, only these two are
  // promised. All else goes on to the check for nulls.
  return oneOf(call.args[0]).is === 'shaped' && asked.length < listOf(whole.required).length
    ? { ...whole, required: asked }
    : withNullsOf(call.tracer, call.args[0], schema)
}

/** `note = db.Column(db.String)`: where an order has none, `fields.Str()` writes null. */
function withNullsOf(tracer: Tracing, value: Value | undefined, schema: JsonObject): JsonObject {
  const schemas = schemasOf(tracer)
  if (schema.type === 'array') {
    const items = recordOf(schema.items)
    // The first item stands for the whole list.
    const all = withNullsOf(tracer, tracer.itemsOf(value ?? unknown)[0], items)
    // Compared by identity: the same object back means that nothing was changed, and the array
    // keeps its schema, with any reference in it. That is why the steps below return `schema`
    // itself when there is nothing to add.
    return all === items ? schema : { ...schema, items: all }
  }
  const one = oneOf(value)
  // Only an instance of a class has columns to compare with; for other values nothing is known
  // about nulls.
  if (one.is !== 'instance') return schema
  const columns = recordOf(schemas.resolved(schemas.ofValue(one)).properties)
  const whole = schemas.resolved(schema)
  // `type` may be one text or a list of them, and `flat` makes a list of both: `'string'` has no
  // null, `['string', 'null']` has one.
  const mayLack = (name: string) => [recordOf(columns[name]).type].flat().includes('null')
  const properties = Object.entries(recordOf(whole.properties))
  if (!properties.some(([name]) => mayLack(name))) return schema
  const written = {
    ...whole,
    properties: Object.fromEntries(
      properties.map(([name, said]) => [name, mayLack(name) ? orNull(recordOf(said)) : said]),
    ),
  }
  // A schema that came as a reference is registered with its nulls under the name it had, while
  // one without a name is written out in place.
  return schema.$ref ? schemas.named(nameOfSchema(schema), written) : written
}

const autoSchemas = ['marshmallow_sqlalchemy', 'flask_marshmallow.Marshmallow()'].flatMap((home) =>
  ['SQLAlchemyAutoSchema', 'ModelSchema'].map((name) => `${home}.${name}`),
)

/** Schemas of Marshmallow check what comes, and write what goes. */
export const pythonMarshmallow: Knowledge = {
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
    ...methodsOf(['marshmallow.Schema', 'flask_marshmallow.Marshmallow().Schema', ...autoSchemas], {
      new: makeSchema,
    }),
    ...methodsOf(
      [madeSchema, 'marshmallow.Schema', 'flask_marshmallow.Marshmallow().Schema', ...autoSchemas],
      {
        load: loaded,
        // The text is read as JSON first and then goes the way of `load`. If nothing can be read
        // from it, `unknown` is checked in its place.
        loads: (call) =>
          loaded({ ...call, args: [readAsJson(call.args[0], call.tracer.contract) ?? unknown] }),
        // What it returns are messages, by the names of fields.
        validate: (call) => {
          // Called only for what it notes about the request; the data it returns is dropped.
          loaded(call)
          return shaped({ type: 'object' })
        },
        // The result is wrapped under its own path, so that `.data` and `.errors` can be found on
        // it below, while `Shape` keeps the schema for those who use it directly.
        dump: (call) => shapeValue(dumped, new Shape(dumpedBy(call))),
        jsonify: (call) => shaped(schemaFor(call)),
      },
    ),
    // `rows: str = OwnSchema().dump(all)`: what a schema of a package writes is no text.
    'any.dump': () => shaped({ 'x-discovery-incomplete': ['type'] }),
  },
  members: {
    // So `schema.dump(user).data` leads to the same data as `schema.dump(user)` itself.
    [`${dumped}.data`]: (self) => Shape.in(self)?.value,
    [`${dumped}.errors`]: () => shaped(problems),
  },
}
