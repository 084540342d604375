import { type JsonObject, listOf } from '../../../base/record'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { checked } from '../../program/shape'
import {
  allOf,
  type Input,
  isKnown,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, format } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { allMethods, classOf, fieldOf } from '../marks'
import { checkedBy, hasBody } from './laravel-checks'
import { noteMerged } from './laravel-prepared'
import { listOfTexts, schemaOfRules } from './laravel-rules'
import { typeAt } from './laravel-tables'

// What handlers read of a request, and how they check it.

const validate: Native = ({ tracer, args: [rules = unknown] }) => checkedBy(tracer, rules)

/** `$request->input('name')`, from the body or the query. */
const input: Native = ({ tracer, args: [name, usual] }) => {
  const found = inputNamed(tracer, plainTextOf(name))
  // `$request->input('backend', 'disk')` has something for those who don't say it, whatever refuses the rest.
  const hasUsual = usual && isKnown(usual) && !(usual.is === 'constant' && usual.value === null)
  if (found.is === 'input' && found.input.isPart && hasUsual) found.input.required ??= false
  countedAs(found, usual)
  return found
}

/** `$request->query('lines', 100)`; no number may be said by 0, or by false. */
function countedAs(found: Value, usual: Value | undefined): void {
  if (found.is !== 'input' || usual?.is !== 'constant' || typeof usual.value !== 'number' || !usual.value)
    return
  found.input.becomes({ type: Number.isInteger(usual.value) ? 'integer' : 'number' })
}

export function inputNamed({ contract }: Call['tracer'], name: string | undefined): Value {
  const body = () => (contract.bodyTypes.size > 0 ? contract.body : contract.bodyAs('application/json'))
  const from = hasBody({ contract }) ? body() : contract.query
  const own = from.written.get(name ?? '')
  if (own) return own
  // `input('order.name')`
  const within = (input: Input, one: string) => input.get(one)
  return { is: 'input', input: name === undefined ? from : name.split('.').reduce(within, from) }
}

const typedInput =
  (schema: JsonObject): Native =>
  (call) => {
    const value = input(call)
    if (value?.is === 'input') value.input.becomes(schema)
    return value
  }

/** The class of the program that a request is one of. */
const requestType = (self: Value | undefined, tracer: Tracing): Located<'type'> | undefined => {
  const one = oneOf(self)
  const typed = one.is === 'outside' ? one.types?.[0] : undefined
  return typed && classOf(tracer, { is: 'instance', typed })
}

/** `$request->headers->get('X-Shop')` */
const bags = new Map([
  ['headers', 'header'],
  ['cookies', 'cookie'],
  ['query', 'query'],
] as const) as ReadonlyMap<string, 'header' | 'cookie' | 'query'>

export const requestMembers: Framework['members'] = {
  // What the program itself has put there comes with no request.
  ...methodsOf(
    ['laravel.Request'],
    each('attributes session server route files', () => unknown),
  ),
  // `$request->name`, which may be something that the program has put there
  'laravel.Request.*': (self, tracer, name) => {
    const bag = bags.get(name)
    if (bag) return { is: 'input', input: tracer.contract[bag] }
    if (name === 'request') return inputNamed(tracer, undefined)
    const type = requestType(self, tracer)
    const field = type && fieldOf(tracer, type, name)
    if (field) return field
    // `$request->uuid` may come with the address.
    if (tracer.contract.variables.includes(name))
      return { is: 'input', input: tracer.contract.path.get(name) }
    return inputNamed(tracer, name)
  },
}

/** Whether something was sent, by its name: what that holds doesn't matter. */
const askedFor = new WeakMap<Value, string>()

/**
 * `$request->merge(['is_open' => $request->filled('is_open')])`: whatever text was sent is made a flag, "false" too. What
 * wasn't read before is the program's own.
 */
const merge: Native = ({ tracer, args: [more], self }) => {
  const holder = tracer.contract[hasBody(tracer) ? 'body' : 'query']
  const { members, written } = holder
  noteMerged(holder, more)
  for (const [name, value] of tracer.isCertain ? membersOf(more) : [])
    if (!members.has(name) && !allOf(value).some((one) => askedFor.has(one))) written.set(name, value)
  for (const [name, value] of membersOf(more))
    if (allOf(value).some((one) => askedFor.get(one) === name)) {
      const sent = inputNamed(tracer, name)
      if (sent.is !== 'input') continue
      sent.input.becomes({ type: 'string' })
      sent.input.isDeclared = true
    }
  return self
}

/** What both the request itself and the facades for it can do. */
const reads: Record<string, Native> = {
  ...each('all except input get post json', input),
  ...each('has filled hasFile', (({ tracer, args: [name] }) => {
    // `?all` may only have to be there.
    const said = plainTextOf(name)
    if (said !== undefined && !hasBody(tracer)) tracer.contract.query.get(said)
    const isThere = shaped({ type: 'boolean' })
    if (said !== undefined) askedFor.set(isThere, said)
    return isThere
  }) as Native),
  only: ({ tracer, args }) =>
    object(
      listOfTexts(list(args.flatMap((one) => (one.is === 'list' ? one.items : [one])))).map((name) => [
        name,
        inputNamed(tracer, name),
      ]),
    ),
  query: ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    const found: Value = {
      is: 'input',
      input: name === undefined ? tracer.contract.query : tracer.contract.query.get(name),
    }
    countedAs(found, args[1])
    return found
  },
}

const readFrom =
  (part: 'header' | 'cookie'): Native =>
  ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    return name ? { is: 'input', input: tracer.contract[part].get(name) } : unknown
  }

export const requestCalls: Record<string, Native> = {
  ...methodsOf(['laravel.Request', 'Request', 'Input', 'Binput'], reads),
  ...methodsOf(['laravel.Request'], {
    merge,
    validate,
    validateWithBag: (call) => validate({ ...call, args: call.args.slice(1) }),
    ...each('validated safe', ((call) => {
      const { schema, takesMore } = call.tracer.contract.body
      return call.args.length === 0 && schema && takesMore ? shaped(schema) : input(call)
    }) as Native),
    string: typedInput({ type: 'string' }),
    integer: typedInput({ type: 'integer' }),
    float: typedInput({ type: 'number' }),
    boolean: typedInput({ type: 'boolean' }),
    date: typedInput(format('date')),
    enum: (call) => {
      const type = oneOf(call.args[1])
      const schema = type.is === 'type' ? schemasOf(call.tracer).ofValue(type) : { type: 'string' }
      return typedInput(schema)(call)
    },
    ...each('array collect', typedInput({ type: 'array' })),
    header: readFrom('header'),
    cookie: readFrom('cookie'),
    bearerToken: ({ tracer }) => {
      tracer.contract.signedIn('bearerAuth')
      return unknown
    },
    file: ({ tracer, args }) => {
      tracer.contract.bodyTypes.delete('application/json')
      tracer.contract.bodyAs('multipart/form-data').get(plainTextOf(args[0]) ?? 'file').schema = binary
      return shaped(binary)
    },
    getContent: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
    // `$request->owner()`, which the program's own request can do
    '*': ({ tracer, self, args, data, module }) => {
      const type = requestType(self, tracer)
      const method = type && allMethods(tracer, type).find(({ code }) => code.name === data)
      return method ? tracer.call({ ...method, ...(self && { self }) }, args, module) : undefined
    },
  }),
  // Rules may hang on it: `switch ($this->method())`.
  ...each('any.method any.getMethod', ({ tracer }: Call) => ({
    is: 'text',
    text: tracer.contract.method,
    isSure: true,
  })),
  'any.isMethod': ({ tracer, args }) => {
    const asked = plainTextOf(args[0])?.toUpperCase()
    return asked === undefined
      ? unknown
      : { is: 'constant', value: asked === tracer.contract.method, isSure: true }
  },
  ...methodsOf(['laravel.Validator'], {
    after: ({ tracer, self = unknown, args, module }) => {
      for (const one of args) tracer.call(one, [self], module)
      return self
    },
    getData: ({ tracer }) => inputNamed(tracer, undefined),
  }),
  // `collect($request->all())->toArray()`, `$request->json()->all()`
  ...each('input.toArray input.toBase input.all', ({ self }: Call) => self),
  // `$this->validate($request, ['name' => 'required'])`
  ...each('any.validate any.validateWithBag', ((call) => {
    const at = call.args.findIndex((one) => one.is === 'outside' && one.path === 'laravel.Request')
    return at < 0 ? undefined : validate({ ...call, args: call.args.slice(at + 1) })
  }) as Native),
  // `Validator::make($request->all(), …)`; what a handler has put together itself may hold something of a request.
  ...each('Validator.make validator', (({ tracer, args: [data = unknown, rules = unknown] }) => {
    const one = oneOf(data)
    // `foreach ($request->cars as $car)` may have each of them checked.
    const { body, query } = tracer.contract
    if (one.is === 'input' && (one.input === body || one.input === query)) return checkedBy(tracer, rules)
    const schema = schemaOfRules(rules, (table, column) => typeAt(tracer, table, column))
    const asked = listOf(schema.required)
    for (const [name, value] of membersOf(one))
      if (value.is === 'input' && asked.includes(name)) value.input.required ??= true
    return checked(data, schema)
  }) as Native),
  // `request(['email'])` gives that part alone.
  request: (call) =>
    call.args.length === 0
      ? outside('laravel.Request')
      : call.args[0]?.is === 'list'
        ? reads.only!(call)
        : input(call),
}
