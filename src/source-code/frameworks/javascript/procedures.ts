/*
 * Follows chained procedure builders as values and turns the finished ones that have an address
 * into routes. A chained call gives a new outside value with a copy of the data collected so far,
 * and `handler`, `query` or `mutation` closes the chain. An adapter call then walks the objects of
 * the router, makes routes of the procedures in it and adds them to a new router. Reading such a
 * route notes the declared input and output first, and follows the handlers after that. Two notes
 * are shared for a tracer: the files that opened procedures, and the handler being entered at the
 * moment.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import { schemaIn } from '../../libraries/written-schemas'
import { mergedObject } from '../../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  text,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import { handlersIn } from '../handler-code'
import type { PathStyle } from '../path-styles'
import { keepPromises } from '../replies'
import { type Reading, type Route, type Router, Routers, routerValue } from '../routes'
import { type ContextMaker, procedureRequest } from './anonymous/procedure-request'
import { followScript } from './anonymous/who-may-call'

// Procedures are called by their names, until an adapter serves those that have an address.

interface Procedure {
  /** `{ method: 'GET', path: '/users/{id}' }`, and what else describes it. */
  about?: ReadonlyMap<string, Value>
  /**
   * Kept as the program wrote it; `schemaIn` looks for a schema when the route is read.
   */
  input?: Value
  /**
   * Serves twice: as the 200 reply of a route, and as the result when the program calls the
   * procedure itself.
   */
  output?: Value
  /** Those before it, and what answers. */
  handlers: Value[]
  /**
   * Set when the chain is closed, so a builder has neither this nor a line.
   */
  module?: Module
  line?: number
}

/**
 * Marks for the stages of a chain: creating from `start` gives an object whose `procedure` is a
 * `builder`, and the answering call turns that into `done`.
 */
const [builder, done, start, root] = [
  'procedures.Builder',
  'procedures.Done',
  'procedures.Start',
  'procedures.Root',
]

const caller = 'procedures.Caller'

/** What a procedure gives when the program itself calls it. */
const given: Native = ({ tracer, data, args: [input = unknown], module }) => {
  const { output, handlers } = data as Procedure
  // A declared output goes before the code: a schema with `not`, as for no value, gives `unset`,
  // and another gives a value of its shape. Without one the last handler is called, because
  // middleware stands before it.
  const schema = schemaIn(output)
  if (schema) return schema.not ? unset : shaped(schema)
  return tracer.call(handlers.at(-1) ?? unknown, [object([['input', input]])], module)
}

const behind = (value: Value | undefined): Procedure => {
  const one = oneOf(value)
  return one.is === 'outside' && (one.path === builder || one.path === done)
    ? (one.data as Procedure)
    : { handlers: [] }
}

/**
 * Makes one step of a chain. The result of `what` is laid over a copy of the known data, so two
 * chains that branch from one base leave each other alone.
 */
const adds =
  (what: (args: Value[], known: Procedure) => Partial<Procedure>): Native =>
  ({ self, args }) => {
    const known = behind(self)
    return outside(builder, { data: { ...known, ...what(args, known) } })
  }

const answered: Native = ({ self, args, module, line }) => {
  const known = behind(self)
  // The answering function goes last, where `given` looks for it; module and line are those of
  // this call, not of the start of the chain.
  return outside(done, { data: { ...known, handlers: [...known.handlers, ...args], module, line } })
}

/** Routers are objects in objects. */
function* proceduresIn(value: Value | undefined, depth = 0): Generator<Procedure> {
  const one = oneOf(value)
  if (one.is === 'outside' && one.path === done) yield one.data as Procedure
  // Objects at depths 0 to 9 are entered, so the walk ends even if a router contains itself.
  if (one.is === 'object' && depth < 10)
    for (const inner of one.members.values()) yield* proceduresIn(inner, depth + 1)
}

/**
 * Needs the `g` flag: `matchAll` throws without it, and `replace` would change the first variable
 * alone.
 */
const braced = /\{(\w+)\}/g

/** @param makes what makes the context of each request */
function routeOf(
  { about, input, output, handlers, module, line }: Procedure,
  variable: string,
  makes: ContextMaker,
): Route | undefined {
  // Without a path the procedure is called by its name alone, so there is no route to make.
  if (!about?.has('path') || !module) return undefined
  const method = plainTextOf(about.get('method'))?.toUpperCase() ?? 'POST'
  // With `:$1` as the variable, `/users/{id}` becomes `/users/:id`.
  const path = pathIn(about.get('path')).replace(braced, variable)
  const read = (reading: Reading) => {
    const { contract } = reading
    contract.summary = plainTextOf(about.get('summary'))
    contract.description = plainTextOf(about.get('description'))
    contract.operationId = plainTextOf(about.get('operationId'))
    noteInput(reading, schemaIn(input) ?? {}, method)
    const schema = schemaIn(output)
    // `z.void()`
    if (schema?.not) contract.replies.push({ status: '200' })
    else if (schema) contract.replies.push({ status: '200', mediaType: 'application/json', schema })
    const answer = answerWith(contract)
    const given = () => [outside('procedures.Call')]
    keepPromises(contract, () => followScript(reading, given, procedureRequest(makes), answer))
  }
  return { method, path, module, line: line ?? 1, handlers, read }
}

/** One object holds what stands in the address, and the rest, wherever that is sent. */
function noteInput({ contract, path }: Reading, schema: JsonObject, method: string): void {
  // These names come from the path of the reading, since `routeOf` may have rewritten the braces
  // in that of the route.
  const inPath = new Set(Array.from(path.matchAll(braced), ([, name]) => name!))
  const all = Object.entries(recordOf(schema.properties))
  const required = new Set(Array.isArray(schema.required) ? schema.required : [])
  // For `/users/{id}` with properties `id` and `name`, `id` goes to the path here. Then `name`
  // becomes a query parameter under GET or DELETE, and a property of the JSON body under other
  // methods.
  for (const [name, one] of all) if (inPath.has(name)) contract.path.get(name).schema = recordOf(one)
  const rest = all.filter(([name]) => !inPath.has(name))
  // Leaves before `bodyAs`, so an input that is wholly in the address adds no body.
  if (rest.length === 0) return
  if (method === 'GET' || method === 'DELETE') {
    for (const [name, one] of rest) {
      const input = contract.query.get(name)
      input.schema = recordOf(one)
      input.required = required.has(name)
    }
    return
  }
  contract.bodyAs('application/json').schema = {
    ...schema,
    properties: Object.fromEntries(rest),
    required: [...required].filter((name) => !inPath.has(String(name))),
  }
}

/**
 * Paths of the modules in which `open` ran. `opensProcedures` can therefore say yes only after the
 * calls of that module were followed.
 */
const opened = once((): Set<string> => new Set<string>())

/** Whether a file only hands requests on to procedures. */
export const opensProcedures = (tracer: Tracing, { path }: Module): boolean => opened(tracer).has(path)

/** `app.use('/api/*', (c) => createOpenApiFetchHandler({ endpoint: '/api', router, req: c.req.raw }))` */
export function openInside(
  { tracer, module }: Pick<Call, 'tracer' | 'module'>,
  handlers: readonly Value[],
  args: Value[],
): void {
  const settings = [...tracer.program.settings.values()]
  // Handlers are entered only if some settings text names one of the adapters in quotes.
  if (!settings.some((text) => opensAddresses.test(text))) return
  for (const one of handlers) {
    if (one.is !== 'function') continue
    // `open` reads this note as `around` while the handler runs. It has to be set before the call
    // and cleared after it, or a later adapter call elsewhere would be tied to this handler.
    opening.set(tracer, one)
    tracer.limited(2000, () => tracer.call(one, args, module))
    opening.set(tracer, undefined)
  }
}

/** The handler that hands requests on to procedures. */
const opening = new Noted<Value>()

const adapters = ['trpc-openapi', 'trpc-to-openapi', 'trpc-swagger']
const opensAddresses = new RegExp(`"(?:${adapters.join('|')})"`)

/** `pages/api/v1/[...trpc].ts`: what the file answers all of stands before them. */
const placeOf = ({ path }: Module): string =>
  /(?:^|\/)(?:pages|app)(\/api(?:\/[^[\]]+?)?)\/\[/.exec(path)?.[1] ?? ''

/** @param variable how that style writes one, with its name as `$1` */
export const procedureCalls = (style: PathStyle, variable = ':$1'): Knowledge['calls'] => {
  const open = ({ tracer, module, args }: Call, procedures: Value | undefined, prefix = ''): Router => {
    // The first argument with a `createContext` member counts, whatever its position, since
    // adapters take their options in different places.
    const makes = {
      makes: args.map((one) => membersOf(one).get('createContext')).find(Boolean),
      around: opening.in(tracer),
    }
    const router = Routers.of(tracer).make(style, true)
    router.prefix = prefix
    for (const one of proceduresIn(procedures)) {
      const route = routeOf(one, variable, makes)
      if (route) router.add({ is: 'route', route })
    }
    // Noted even when no procedure had an address.
    opened(tracer).add(module.path)
    return router
  }
  // Puts one native under the same name in each adapter package, such as
  // `trpc-openapi.createOpenApiNextHandler`.
  const fromAdapters = (name: string, native: Native) =>
    Object.fromEntries(adapters.map((one) => [`${one}.${name}`, native]))
  return {
    ...methodsOf([builder, '@orpc/server.os'], {
      route: adds(([about], known) => ({ about: new Map([...(known.about ?? []), ...membersOf(about)]) })),
      meta: adds(([said], known) => {
        // Replaces what was known of the address, where `route` merges into it. A `meta` without
        // `openapi` leaves the known data as it is.
        const about = membersOf(said).get('openapi')
        return about ? { about: membersOf(about) } : known
      }),
      input: adds(([input]) => ({ ...(input && { input }) })),
      output: adds(([output]) => ({ ...(output && { output }) })),
      use: adds((args, { handlers }) => ({ handlers: [...handlers, ...handlersIn(args.slice(0, 1))] })),
      ...each(
        '$context $config $meta $route $input errors tag callable concat',
        adds(() => ({})),
      ),
      ...each('handler query mutation', answered),
      // Gives back the function itself, so that a later `use` can take it as a handler.
      middleware: ({ args }) => args[0],
      router: ({ args }) => args[0],
    }),
    ...Object.fromEntries(
      ['fetch', 'node', 'fastify', 'aws-lambda'].map((one): [string, Native] => [
        `@orpc/openapi/${one}.OpenAPIHandler`,
        (call) => routerValue('procedures.Handler', open(call, call.args[0])),
      ]),
    ),
    // `handler.handle(request, { prefix: '/api' })`
    'procedures.Handler.handle': ({ self, args, tracer }) => {
      const router = Routers.of(tracer).behind(self, style)
      // The routes were added when the handler was constructed; the prefix shows up here, and the
      // first one that isn't empty stays.
      router.prefix ||= pathIn(membersOf(args[1]).get('prefix'))
      return unknown
    },
    ...each('@trpc/server.initTRPC.context @trpc/server.initTRPC.meta', () => outside(start)),
    ...each(`@trpc/server.initTRPC.create ${start}.create`, () =>
      object([
        ['procedure', outside(builder, { data: { handlers: [] } satisfies Procedure })],
        ...['router', 'middleware', 'mergeRouters', 'createCallerFactory'].map(
          (name) => [name, outside(`${root}.${name}`)] as const,
        ),
      ]),
    ),
    ...each(`${start}.context ${start}.meta`, () => outside(start)),
    ...each(`${root}.router ${root}.middleware`, (({ args }) => args[0]) as Native),
    [`${root}.mergeRouters`]: ({ args }) => mergedObject(args),
    // `createCaller(context).users.list()`: the program calls its own procedures.
    [`${root}.createCallerFactory`]: ({ args: [all] }) => outside(caller, { data: all }),
    // Calling the caller gives back the router object, so `.users.list` is found among its members
    // and ends at a `done` value, which `given` answers.
    [caller]: ({ data }) => data as Value,
    [done]: given,
    ...fromAdapters('createOpenApiExpressMiddleware', (call) =>
      routerValue('express.Router', open(call, membersOf(call.args[0]).get('router'))),
    ),
    ...fromAdapters('createOpenApiNextHandler', (call) =>
      routerValue('express.Router', open(call, membersOf(call.args[0]).get('router'), placeOf(call.module))),
    ),
    ...Object.assign(
      {},
      ...['createOpenApiFetchHandler', 'createOpenApiNodeHttpHandler', 'createOpenApiHttpHandler'].map(
        (name) =>
          fromAdapters(name, (call) => {
            const said = membersOf(call.args[0])
            // The endpoint becomes the prefix, or an empty text where none is given. The router is
            // not part of the result, as such a call answers a request instead of giving something
            // to mount.
            open(call, said.get('router'), pathIn(said.get('endpoint') ?? text('')))
            return unknown
          }),
      ),
    ),
  }
}
