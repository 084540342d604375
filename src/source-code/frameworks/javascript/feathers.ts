import type { Call, Knowledge, Native } from '../../program/natives'
import {
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { PathStyle } from '../path-styles'
import { type Reading, Router, Routers, routerValue } from '../routes'

// An app of Express to which services are given: things with some of these methods, each of which answers one kind of
// request.

const application = 'feathers.Application'

interface Way {
  method: string
  /** What stands in its address after that of the service. */
  rest: string
  /** What it is called with, before what else is known of the request. */
  takes: readonly ('id' | 'data')[]
}

const ways: Record<string, Way> = {
  find: { method: 'GET', rest: '', takes: [] },
  get: { method: 'GET', rest: '/:id', takes: ['id'] },
  create: { method: 'POST', rest: '', takes: ['data'] },
  update: { method: 'PUT', rest: '/:id', takes: ['id', 'data'] },
  patch: { method: 'PATCH', rest: '/:id', takes: ['id', 'data'] },
  remove: { method: 'DELETE', rest: '/:id', takes: ['id'] },
}

/** The methods of a service; what a package makes, or a class that builds on one of its own, has all of them. */
function answersOf(service: Value, { tracer, module }: Call): Map<string, Value> {
  const one = oneOf(service)
  if (one.is === 'outside' && !(one.data instanceof Router)) {
    const isMade = one.path.endsWith('()') && !/static|\bsession|\bcors|parser/i.test(one.path)
    return new Map(isMade ? Object.keys(ways).map((name) => [name, unknown]) : [])
  }
  if (one.is !== 'object' && one.is !== 'instance') return new Map()
  const found = Object.keys(ways).map((name) => [name, oneOf(tracer.member(one, name, module))] as const)
  const typed = one.is === 'instance' ? one.typed : one.type
  const meaning = typed && tracer.meanings.of(typed)
  const isBuilt =
    meaning?.is === 'defined' &&
    tracer.meanings.bases(meaning).some((base) => tracer.meanings.of(base).is === 'foreign')
  return new Map(found.filter(([, value]) => value.is === 'function' || isBuilt))
}

const read =
  ({ takes }: Way) =>
  (reading: Reading) => {
    const { contract, route } = reading
    const about = () =>
      object([
        ['query', { is: 'input', input: contract.query }],
        ['route', { is: 'input', input: contract.path }],
        ['headers', { is: 'input', input: contract.header }],
      ])
    const given = { id: () => contract.path.get('id'), data: () => contract.bodyAs('application/json') }
    if (oneOf(route.handlers[0]).is === 'function') {
      const args = () => [...takes.map((name): Value => ({ is: 'input', input: given[name]() })), about()]
      followHandlers({ ...reading, guards: [] }, args, answerWith(contract))
    } else for (const name of takes) given[name]()
    // Hooks, which the app looks for by the name of the service, say who may ask.
    if (contract.security.size === 0) contract.gaps.add('auth-unknown')
  }

/** @param use what Express does with all that is no service */
export const feathersCalls = (style: PathStyle, use: Native): Knowledge['calls'] => ({
  ...each('@feathersjs/express @feathersjs/express.default', ({ tracer }: Call) =>
    routerValue(application, Routers.of(tracer).make(style, true)),
  ),
  ...each('@feathersjs/express.json @feathersjs/express.urlencoded @feathersjs/express.rest', () =>
    outside('feathers.middleware'),
  ),
  // `app.configure(services)`: older ones find the app in `this`.
  [`${application}.configure`]: ({ tracer, self = unknown, args, module }) => {
    const first = oneOf(args[0])
    if (first.is === 'function') tracer.call({ ...first, self }, [self], module)
    return self
  },
  [`${application}.use`]: (call) => {
    const { tracer, self, args, module, line } = call
    const [path, ...rest] = args
    const options = rest.length > 1 ? membersOf(rest.at(-1)) : new Map<string, Value>()
    const said = options.has('methods')
      ? itemsOf(options.get('methods') ?? list([])).map(plainTextOf)
      : undefined
    const services = rest.map((one) => answersOf(one, call))
    const answers = services.find((one) => one.size > 0)
    if (!answers || plainTextOf(path) === undefined) return use(call)
    const router = Routers.of(tracer).behind(self, style)
    for (const [name, handler] of answers) {
      const way = ways[name]!
      if (said && !said.includes(name)) continue
      const at = pathIn(path).replace(/\/$/, '') + way.rest
      router.add({
        is: 'route',
        route: { method: way.method, path: at, module, line, handlers: [handler], read: read(way) },
      })
    }
    return self
  },
})
