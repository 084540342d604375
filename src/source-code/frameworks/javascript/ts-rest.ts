/*
 * Makes routes from contracts, objects that describe operations by method and path, and from the
 * objects that answer them under the same names. `endpointsOf` walks both side by side, and
 * `routeOf` turns each pair into a route. When the route is read, `notePromised` writes down what
 * the contract declares before the handlers are followed. `contractCalls` gives the natives of one
 * server package, which differ in name, path style and what the handlers are given.
 */
import { schemaIn } from '../../libraries/written-schemas'
import type { Call, Knowledge, Native } from '../../program/natives'
import { checked } from '../../program/shape'
import {
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { followHandlers } from '../follow-handlers'
import { handlersIn } from '../handler-code'
import type { PathStyle } from '../path-styles'
import { keepPromises } from '../replies'
import { type Reading, type Route, Routers, routerValue } from '../routes'

// Contracts that servers and their callers share say all of an operation but who answers it.

interface Endpoint {
  /**
   * The members of one operation in the contract, such as `method`, `path`, `body` and
   * `responses`.
   */
  about: ReadonlyMap<string, Value>
  /** What answers it, after those who look at the request first. */
  handlers: Value[]
}

/**
 * Marks a value that carries just a type argument, as from `c.type<User>()`. Bodies and replies
 * fall back to it where no schema is found.
 */
const typed = 'ts-rest.type'

/** Each operation of a contract; contracts may stand in each other, and so may what answers them. */
export function* endpointsOf(contract: Value | undefined, answers?: Value): Generator<Endpoint> {
  const about = membersOf(contract)
  const own = membersOf(answers)
  if (plainTextOf(about.get('method')) !== undefined && about.has('path')) {
    // An operation is answered by a function, or by an object with `handler` and perhaps
    // `middleware`, which then goes first.
    const handler = own.get('handler') ?? answers
    const before = own.has('handler') ? handlersIn([own.get('middleware') ?? list([])]) : []
    yield { about, handlers: [...before, ...(handler ? [handler] : [])] }
    // Stops here so that `body` or `responses` of an operation aren't walked as if they were
    // contracts.
    return
  }
  // Answers are matched by name. An operation without one is still yielded, with no handlers, so
  // that its description isn't lost.
  for (const [name, one] of about) if (oneOf(one).is === 'object') yield* endpointsOf(one, own.get(name))
}

/** The operation as its contract describes it. */
export const routeOf = (
  { about, handlers }: Endpoint,
  { module, line }: Pick<Call, 'module' | 'line'>,
  args: () => Value[],
): Route => ({
  method: plainTextOf(about.get('method'))?.toUpperCase() ?? 'GET',
  path: pathIn(about.get('path')),
  module,
  line,
  handlers,
  read: (reading) => {
    // Comes first, so that the promised parts are on the contract before any handler code is
    // followed.
    notePromised(reading, about)
    keepPromises(reading.contract, () => followHandlers(reading, args))
  },
})

export function notePromised(
  { contract }: Pick<Reading, 'contract'>,
  about: ReadonlyMap<string, Value>,
): void {
  contract.summary = plainTextOf(about.get('summary'))
  contract.description = plainTextOf(about.get('description'))
  for (const [name, input] of [
    ['pathParams', contract.path],
    ['query', contract.query],
    ['headers', contract.header],
  ] as const) {
    const schema = schemaIn(about.get(name))
    if (schema) checked({ is: 'input', input }, schema)
    // A contract without a query promises that there is none.
    else if (name === 'query') input.isWhole = true
  }
  const body = oneOf(about.get('body'))
  const [type] = body.is === 'outside' && body.path === typed ? (body.types ?? []) : []
  const schema = schemaIn(body)
  // With neither a schema nor a type, `bodyAs` isn't called, so the operation gets no body.
  if (schema ?? type) {
    const input = contract.bodyAs(plainTextOf(about.get('contentType')) ?? 'application/json')
    if (schema) input.schema = schema
    else input.typed = type
  }
  const shared = membersOf(about.get('commonResponses'))
  // The operation's own responses come second in the map and replace common ones of the same
  // status: a common 404 with an own 200 and 404 gives two replies, and the 404 is the own one.
  for (const [status, answer] of new Map([...shared, ...membersOf(about.get('responses'))])) {
    const one = oneOf(answer)
    const [said] = one.is === 'outside' && one.path === typed ? (one.types ?? []) : []
    // `c.otherResponse({ contentType: 'text/plain', body: … })`
    const mediaType = plainTextOf(membersOf(one).get('contentType'))
    // With a content type, the schema stands in `body`; otherwise the answer is the schema itself.
    const answered = schemaIn(mediaType ? membersOf(one).get('body') : one)
    contract.replies.push({
      status,
      ...((answered ?? said) && {
        mediaType: mediaType ?? 'application/json',
        ...(answered ? { schema: answered } : { typed: said! }),
      }),
    })
  }
}

/** `c.router({ … }, { pathPrefix: '/users' })` stands before all that is in it. */
const within = (routes: Value, options: ReadonlyMap<string, Value>): Value => {
  const one = oneOf(routes)
  if (one.is !== 'object') return routes
  const { members } = one
  // A group is rebuilt with the same options handed down until an operation is reached. If an
  // inner router already made `/users/:id`, an outer prefix `/api` gives `/api/users/:id`.
  if (!members.has('method') || !members.has('path')) {
    return object([...members].map(([name, inner]) => [name, within(inner, options)]))
  }
  // The operation's own common responses come later and so win over those of the options.
  const shared = new Map([
    ...membersOf(options.get('commonResponses')),
    ...membersOf(members.get('commonResponses')),
  ])
  return object([
    ...members,
    ['path', text(pathIn(options.get('pathPrefix')) + pathIn(members.get('path')))],
    ...(shared.size > 0 ? [['commonResponses', object(shared)] as const] : []),
  ])
}

/**
 * Gives the description back, and adds the method where one is set here and the description lacks
 * it: `query` fills in GET, while the others change nothing.
 */
const endpoint =
  (method?: string): Native =>
  ({ args: [about = unknown] }) =>
    method && !membersOf(about).has('method')
      ? object([...membersOf(about), ['method', text(method)]])
      : about

/** What all servers have in common; each hands something of its own to the handlers. */
export const contractCalls = (name: string, style: PathStyle, given: () => Value[]): Knowledge['calls'] => {
  const addAll = (
    call: Call,
    router: Value | undefined,
    contract: Value,
    answers: Value,
    options?: Value,
  ) => {
    const to = Routers.of(call.tracer).behind(router, style)
    // Global middleware goes before that of each endpoint.
    const guards = itemsOf(membersOf(options).get('globalMiddleware'))
    for (const one of endpointsOf(contract, answers)) {
      const handlers = [...guards, ...one.handlers]
      to.add({ is: 'route', route: routeOf({ ...one, handlers }, call, given) })
    }
  }
  // Remembers the contract for an object of answers. The key is the object itself, so `router` has
  // to return the same one that it was given, or `plugin` wouldn't find the contract.
  const isOf = new WeakMap<object, Value>()
  const server = `ts-rest.${name}`
  return {
    '@ts-rest/core.initContract': () => outside('ts-rest.Contract'),
    'ts-rest.Contract.router': ({ args: [routes = unknown, options] }) => within(routes, membersOf(options)),
    'ts-rest.Contract.query': endpoint('GET'),
    'ts-rest.Contract.mutation': endpoint(),
    'ts-rest.Contract.responses': endpoint(),
    'ts-rest.Contract.otherResponse': ({ args }) => args[0],
    ...each('ts-rest.Contract.type ts-rest.Contract.body ts-rest.Contract.response', (({ types }) =>
      outside(typed, { types })) as Native),
    'ts-rest.Contract.noBody': () => unknown,
    [`@ts-rest/${name}.initServer`]: () => outside(server),
    [`${server}.router`]: ({ args: [contract = unknown, answers = unknown] }) => {
      isOf.set(oneOf(answers), contract)
      return answers
    },
    // The answer is the second argument; the first is its part of the contract, which
    // `endpointsOf` gets from the contract anyway.
    [`${server}.route`]: ({ args }) => args[1],
    // `createExpressEndpoints(contract, answers, app)`
    [`@ts-rest/${name}.createExpressEndpoints`]: (call) => {
      const [contract = unknown, answers = unknown, app, options] = call.args
      addAll(call, app, contract, answers, options)
      return unknown
    },
    [`${server}.registerRouter`]: (call) => {
      const [contract = unknown, answers = unknown, app, options] = call.args
      addAll(call, app, contract, answers, options)
      return unknown
    },
    // `app.register(s.plugin(answers))`
    [`${server}.plugin`]: (call) => {
      const [answers = unknown] = call.args
      const router = Routers.of(call.tracer).make(style)
      const value = routerValue('ts-rest.Plugin', router)
      // A plugin is given the answers alone, so the contract comes from the earlier `router` call.
      // The routes go to the new router, which the app can then mount through the returned value.
      addAll(call, value, isOf.get(oneOf(answers)) ?? unknown, answers)
      return value
    },
  }
}
