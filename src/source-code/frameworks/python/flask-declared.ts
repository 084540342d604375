/*
 * Reads what decorators of Flask packages declare about a handler: its inputs, how its answers are
 * written, and what is only documented. Each decorator call gives a marked value that carries a
 * `Declared`, and applying that value to a function returns the function unchanged. `readDeclared`
 * later evaluates the decorators of a handler again, collects these marks, writes the inputs into
 * the contract and returns the arguments that the handler gets by them. Models and field
 * dictionaries all pass through `schemaIn`, whichever package they come from.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { schemaOfMade } from '../../libraries/python-marshmallow'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { checked, Shape, shapeValue } from '../../program/shape'
import {
  allOf,
  isTrue,
  type Located,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  shownBy,
  typedIn,
  unknown,
  type Value,
} from '../../program/values'
import { each, integer } from '../../types/basics'
import { askedIn, withGiven } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { type DocumentedAnswer, noteDocumented } from '../documented-answers'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { parserIn, readParser } from './flask-parsers'

// Packages let a handler say with decorators what it takes and what it gives: `@api.arguments(OrderSchema)`.

interface Declared {
  /** It hands this over: as the next argument, or each of its members by its name. */
  takes?: { schema: JsonObject; place: string; isSpread: boolean }
  /** What is checked before, and read by the handler itself. */
  expects?: Value
  /**
   * If several decorators of a handler set this, only the outermost counts.
   */
  gives?: Written
  /** What only the documentation says. */
  documents?: DocumentedAnswer
}

/** How whatever the handler returns is written. */
export interface Written {
  /** Texts are, too, as JSON. */
  isJson?: boolean
  /**
   * May stay undefined where the decorator names no status; `giving` is the one that falls back to
   * '200'.
   */
  status?: string | undefined
  schema?: JsonObject
  /** Each item of a list is written by it. */
  isOfItems?: boolean
}

/**
 * Links three places: `declaring` makes values with this path, `declaredBy` picks them out by it,
 * and the entry in `declaredCalls` makes them pass the function through.
 */
const declares = 'flask.declares'
const declaring =
  (say: (call: Call) => Declared): Native =>
  (call) =>
    outside(declares, { data: say(call) })

/** `{'name': fields.String()}`, a schema or its class, or a model of pydantic */
function schemaIn(call: Call, value: Value | undefined): JsonObject {
  // Recursive: lists and dictionaries come back here for their parts. A list is described by its
  // first item alone.
  const { tracer, module } = call
  const one = oneOf(value)
  if (one.is === 'list') return { type: 'array', items: schemaIn(call, one.items[0]) }
  if (one.is === 'object' && !one.type) return schemaOfFields(call, one)
  // `fields.String`, without brackets
  const isBare = one.is === 'outside' && one.data === undefined && /\bfields\.\w+$/.test(one.path)
  // A bare field class has no shape until it is called, so it is called here without arguments, as
  // the package would do.
  const shape = Shape.in(isBare ? tracer.call(one, [], module) : one)
  const isDescription = one.is === 'type' || one.is === 'outside'
  // The sources go from the most exact to the most general. Only a class or a value from outside
  // is handed to the general schemas; anything else ends as an empty schema, which says nothing.
  const schema = shape?.schema ?? schemaOfMade(one) ?? (isDescription ? schemasOf(tracer).ofValue(one) : {})
  // `OrderSchema(many=True)` describes a list, but the schema found for it is that of one order.
  // With a shape this isn't looked at.
  const isMany = one.is === 'outside' && !shape && isTrue((one.data as Call | undefined)?.named?.get('many'))
  return isMany ? { type: 'array', items: schema } : schema
}

/** All of them are written, and those that say so have to be sent. */
function schemaOfFields(call: Call, { members }: Located<'object'>): JsonObject {
  const names = [...members.keys()]
  // An empty dictionary gives the empty schema, not an object without properties.
  if (names.length === 0) return {}
  // Only an explicit `false` counts as asked for; a field whose shape doesn't say so isn't.
  const asked = [...members]
    .filter(([, value]) => Shape.in(value)?.isOptional === false)
    .map(([name]) => name)
  // With a required `name` and a plain `note`, both are listed as required, because an answer
  // writes both. `note` also goes to `withGiven`, and `take` asks `askedIn` for the shorter list
  // when the same schema describes a request.
  return {
    type: 'object',
    properties: Object.fromEntries([...members].map(([name, value]) => [name, schemaIn(call, value)])),
    required: names,
    ...withGiven(names.filter((name) => !asked.includes(name))),
  }
}

const taking = (isSpread: boolean): Native =>
  declaring((call) => {
    const { args, named } = call
    // An empty place means that nothing was said; `take` then decides by the method of the
    // request, which isn't known here.
    const place = plainTextOf(named.get('location') ?? args[1])
    return {
      takes: {
        schema: schemaIn(call, args[0] ?? named.get('schema')),
        place: place ?? '',
        isSpread: isSpread || isTrue(named.get('as_kwargs')),
      },
    }
  })

/** `@api.response(201, OrderSchema)`; another package only documents with it: `@api.response(404, 'Not found')`. */
const giving = declaring((call) => {
  const { args, named } = call
  const status = statusOf(args[0] ?? named.get('status_code') ?? named.get('code')) ?? '200'
  const said = named.get('schema') ?? args[1]
  // A text in second place is a description, so the call only documents: `(404, 'Not found')` ends
  // below, `(201, OrderSchema)` here. Without a second argument, just the status is declared.
  if (said?.is !== 'text') return { gives: { status, ...(said && { schema: schemaIn(call, said) }) } }
  const model = named.get('model') ?? args[2]
  return {
    documents: { status, description: plainTextOf(said), ...(model && { schema: schemaIn(call, model) }) },
  }
})

const within = (schema: JsonObject, envelope: Value | undefined): JsonObject => {
  const name = plainTextOf(envelope)
  // With the envelope 'data', the schema becomes the required property `data` of a new object.
  // Without a name it is returned as it is.
  return name ? { type: 'object', properties: { [name]: schema }, required: [name] } : schema
}

/** `@marshal_with(order_fields, envelope='data')` */
const marshalled = (isList: boolean) =>
  declaring((call) => {
    const { args, named } = call
    const status = statusOf(named.get('code') ?? args[1])
    const schema = schemaIn(call, args[0] ?? named.get('fields'))
    const isMany = isList || isTrue(named.get('as_list'))
    const whole = within(isMany ? { type: 'array', items: schema } : schema, named.get('envelope'))
    // Left open only where neither a list nor an envelope is declared: `writtenAs` then makes it a
    // list if the handler returns one. Otherwise the schema describes the whole answer already,
    // and wrapping it again would give a list of lists.
    return { gives: { status, schema: whole, isOfItems: !isMany && !named.has('envelope') } }
  })

/**
 * Covers both a list written out in the code and a value known only by its schema.
 */
const isListed = (value: Value): boolean =>
  value.is === 'list' || (value.is === 'shaped' && value.schema.type === 'array')

/** `marshal(order, order_fields)` writes one, or each of a list. */
const marshal: Native = (call) => {
  const { args, named } = call
  const schema = schemaIn(call, args[1] ?? named.get('fields'))
  // Here the value itself is at hand, so list or not is decided at once, before the envelope goes
  // around it.
  const whole = isListed(oneOf(args[0])) ? { type: 'array', items: schema } : schema
  return shaped(within(whole, named.get('envelope')))
}

/** `api.model('Order', {'name': fields.String(required=True)})`, `api.inherit('Sale', order, {…})` */
const model: Native = (call) => {
  const [name, ...parts] = call.args
  const schemas = schemasOf(call.tracer)
  // Parts may be models that were named before, so they are resolved first; the merge below needs
  // their properties at hand.
  const all = parts.map((one) => schemas.resolved(schemaIn(call, one)))
  const [only] = all
  // A single part is used unchanged. With several, as for `inherit`, a later part replaces
  // properties of the same name, while the required names of all parts are strung together.
  const whole =
    all.length === 1
      ? only!
      : {
          type: 'object',
          properties: Object.assign({}, ...all.map(({ properties }) => recordOf(properties))),
          required: all.flatMap(({ required }) => listOf(required)),
        }
  return shapeValue('flask.model', new Shape(schemas.named(plainTextOf(name) ?? 'Model', whole)))
}

/**
 * The functions can be reached through the module, its ready parser, the class or a new instance
 * of it, so each of these four paths gets the same calls.
 */
const webargs = ['', '.parser', '.FlaskParser', '.FlaskParser()'].map((one) => `webargs.flaskparser${one}`)
const apispec = ['flask_apispec', 'flask_apispec.annotations']
const restful = ['flask_restful', 'flask_restx', 'flask_restplus']

const pages: JsonObject = { type: 'object', properties: { page: integer, page_size: integer } }

/** @param routers what a program adds routes to, by the names that they have here */
export const declaredCalls = (routers: readonly string[]): Record<string, Native> => ({
  // The function below it stays what it is.
  [declares]: ({ args }) => args[0],
  ...methodsOf(webargs, { use_args: taking(false), use_kwargs: taking(true) }),
  ...methodsOf(apispec, { use_kwargs: taking(true), marshal_with: marshalled(false) }),
  ...methodsOf(restful, { marshal_with: marshalled(false), marshal }),
  ...methodsOf(['apifairy', 'apifairy.decorators'], {
    body: taking(false),
    arguments: declaring((call) => ({
      takes: { schema: schemaIn(call, call.args[0]), place: 'query', isSpread: false },
    })),
    response: declaring((call) => ({
      gives: {
        status: statusOf(call.named.get('status_code') ?? call.args[1]),
        schema: schemaIn(call, call.args[0]),
      },
    })),
  }),
  ...methodsOf(routers, {
    ...each('arguments input', taking(false)),
    response: giving,
    output: declaring((call) => ({
      gives: {
        status: statusOf(call.named.get('status_code') ?? call.args[1]),
        schema: schemaIn(call, call.args[0]),
      },
    })),
    paginate: declaring(() => ({ takes: { schema: pages, place: 'query', isSpread: true } })),
    expect: declaring(({ args: [expects = unknown] }) => ({ expects })),
    marshal_with: marshalled(false),
    marshal_list_with: marshalled(true),
    marshal,
    ...each('model inherit', model),
  }),
})

/** What the decorators above a handler declare, from the outside in. */
const declaredBy = (tracer: Tracing, { code, scope }: Located<'function'>): Declared[] =>
  code.marks.flatMap(({ value }) => {
    const one = oneOf(value && tracer.evaluate(value, scope))
    return one.is === 'outside' && one.path === declares ? [one.data as Declared] : []
  })

const asides = new Map([
  ['query', 'query'],
  ['querystring', 'query'],
  ['header', 'header'],
  ['headers', 'header'],
  ['cookie', 'cookie'],
  ['cookies', 'cookie'],
] as const)

function take({ contract, tracer }: Reading, schema: JsonObject, said: string): void {
  // Without a stated place, a GET request is read from the query and any other from a JSON body.
  const place = said || (contract.method === 'GET' ? 'query' : 'json')
  const aside = asides.get(place as 'query')
  // Three ways remain: parts beside the body are checked one by one, form places set a multipart
  // body, and any other place sets a JSON body. Places in the path write nothing here.
  if (aside) {
    const whole = schemasOf(tracer).resolved(schema)
    // `required` is replaced, because the schema may list all names as required for the sake of
    // answers, and a request has to send only those asked for.
    checked({ is: 'input', input: contract[aside] }, { ...whole, required: askedIn(whole) })
  } else if (/^(?:form|files|form_and_files)$/.test(place))
    contract.bodyAs('multipart/form-data').schema = schema
  else if (!/^(?:path|view_args)$/.test(place)) contract.bodyAs('application/json').schema = schema
}

/** `def post(self, body: Order)`: packages hand parts of a request over by these names. */
const partNames = /^(?:body|query|form|header|cookie)$/

/** Notes what a handler declares; gives the arguments that it gets by that, and how its answers are written. */
export function readDeclared(
  reading: Reading,
  handler: Value,
): { given: ReadonlyMap<string, Value>; written?: Written | undefined; documented: DocumentedAnswer[] } {
  const { tracer, path } = reading
  const given = new Map<string, Value>()
  // Without a function there are neither decorators nor parameters to read.
  if (handler.is !== 'function') return { given, documented: [] }
  const shown = shownBy(handler)
  const declared = declaredBy(tracer, shown)
  const schemas = schemasOf(tracer)
  // Has to be asked anew after each step, as `given` grows: a parameter is free while it isn't
  // part of the path, isn't a rest parameter and has no value yet.
  const free = () =>
    shown.code.parameters.filter(({ name, rest }) => !rest && !path.includes(`{${name}}`) && !given.has(name))
  // The order decides who gets what. With `arguments(Paging, 'query')` above `arguments(Order)`,
  // the handler `(paging, order, id)` at '/orders/{id}' gets the query as `paging` and the body as
  // `order`; `id` is left to the path.
  for (const { takes, expects } of declared) {
    if (expects) expect(reading, expects)
    if (!takes) continue
    take(reading, takes.schema, takes.place)
    const { properties } = schemas.resolved(takes.schema)
    const [next] = free()
    // The inputs are noted in the contract even if no parameter is left to receive them.
    if (!takes.isSpread && next) given.set(next.name, shaped(takes.schema))
    // A spread schema serves every free parameter that is named like one of its properties. The
    // others stay free for the next declaration.
    for (const { name } of takes.isSpread ? free() : []) {
      const property = recordOf(properties)[name]
      if (isRecord(property)) given.set(name, shaped(property))
    }
  }
  for (const { name, type } of free()) {
    // Applies only to parameters that no decorator has filled, and only with a type that the
    // program defines itself. The name doubles as the place: `query` goes to the query, `form` to
    // a multipart body, and `body` to a JSON one.
    const typed = type && partNames.test(name) ? typedIn(shown.scope, type) : undefined
    if (!typed || tracer.meanings.of(typed).is !== 'defined') continue
    take(reading, schemas.ofType(typed), name)
    given.set(name, tracer.instance(typed))
  }
  // One declaration decides how answers are written, but the documented answers of all decorators
  // are gathered.
  return {
    given,
    written: declared.find(({ gives }) => gives)?.gives,
    documented: declared.flatMap(({ documents }) => documents ?? []),
  }
}

/** The schema by which this value is written. */
export const writtenAs = ({ schema, isOfItems }: Written, value: Value): JsonObject | undefined =>
  schema && isOfItems && allOf(value).some(isListed) ? { type: 'array', items: schema } : schema

/**
 * `read` calls this after it has followed the handler, so that the answers found in the code are
 * in the contract by then.
 */
export const fillDocumented = (
  { contract, tracer }: Reading,
  documented: readonly DocumentedAnswer[],
): void => noteDocumented(contract, schemasOf(tracer), documented)

/** `@api.expect(order, validate=True)`, `@api.expect(parser)` */
function expect(reading: Reading, value: Value): void {
  const { tracer, contract, route } = reading
  const parser = parserIn(value)
  // A parser says for itself what it reads, so it is heeded with any method. Other values describe
  // a body and count only for methods that usually send one.
  if (parser) readParser(tracer, parser)
  else if (/^(?:POST|PUT|PATCH)$/.test(contract.method)) {
    // `schemaIn` works on a call, but the decorator's own is over by now. One without arguments is
    // enough, as the value is passed separately.
    const call: Call = {
      tracer,
      module: route.module,
      line: route.line,
      self: undefined,
      args: [],
      named: new Map(),
      types: [],
    }
    // A schema set by an earlier declaration stays, so an outer `expect` wins over an inner one.
    contract.bodyAs('application/json').schema ??= schemaIn(call, value)
  }
}
