/*
 * Models Elysia's chained calls by recording them on a router and giving the same instance back. A
 * route is registered at once, but its schemas and handler are read later, when its `read` runs:
 * first the schemas of the guards around it, then its own options, then the hooks and the handler.
 * Names of models are looked up at that time, in a map shared by the whole trace. The functions
 * that run before handlers, and how far they reach, are kept by the hook helpers.
 */
import { schemaIn } from '../../libraries/written-schemas'
import { type Call, methodsOf, type Native } from '../../program/natives'
import { once } from '../../program/once'
import { checked } from '../../program/shape'
import {
  itemsOf,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import type { Framework } from '../framework'
import { colons } from '../path-styles'
import { keepPromises } from '../replies'
import { type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { elysiaRequest } from './anonymous/elysia-request'
import { followScript } from './anonymous/who-may-call'
import { handOn, hook, hooksIn, macro, takeHooks } from './elysia-hooks'

const style = colons()
const app = 'elysia.Elysia'
const routerOf = routerWith(style)

/** Models that were given a name: `body: 'user.sign-in'`. */
const models = once((): Map<string, Value> => new Map())

/**
 * Runs once for each guard and once for the route's own options, so it adds to a contract that may
 * already hold something.
 */
function noteHook({ contract, tracer }: Reading, hook: Value | undefined): void {
  const said = membersOf(hook)
  // A text is first taken as the name of a model; if none has that name, or the value isn't text,
  // the value itself is read as the schema.
  const read = (value: Value | undefined) => schemaIn(models(tracer).get(plainTextOf(value) ?? '') ?? value)
  for (const [name, input] of [
    ['query', contract.query],
    ['params', contract.path],
    ['headers', contract.header],
    ['cookie', contract.cookie],
  ] as const) {
    const schema = said.has(name) ? read(said.get(name)) : undefined
    if (schema) checked({ is: 'input', input }, schema)
  }
  // It isn't asked for where there can't be any.
  const isAsked = said.has('body') && !/^(?:GET|HEAD)$/.test(contract.method)
  // A guard around a whole group may ask for a body, and its `GET` routes are noted with that same
  // guard.
  const body = isAsked ? read(said.get('body')) : undefined
  if (body) {
    // Searching the serialised schema finds a file at any depth. One such field makes the whole
    // body a form, since JSON has no way to carry a file.
    const hasFile = JSON.stringify(body).includes('"format":"binary"')
    contract.bodyAs(hasFile ? 'multipart/form-data' : 'application/json').schema = body
  }
  const response = said.get('response')
  // `{ 200: User, 404: Problem }` gives two replies. Without any three-digit key the whole value
  // is one schema, noted as the reply for 200.
  const byStatus = [...membersOf(response)].filter(([status]) => /^\d{3}$/.test(status))
  const whole = byStatus.length === 0 && response ? read(response) : undefined
  if (whole) contract.replies.push({ status: '200', mediaType: 'application/json', schema: whole })
  for (const [status, value] of byStatus) {
    // A schema that can't be read still leaves its status in the contract, with an empty schema.
    contract.replies.push({ status, mediaType: 'application/json', schema: read(value) ?? {} })
  }
  const detail = membersOf(said.get('detail'))
  contract.summary ??= plainTextOf(detail.get('summary'))
  contract.description ??= plainTextOf(detail.get('description'))
  contract.operationId ??= plainTextOf(detail.get('operationId'))
  const tags = itemsOf(detail.get('tags') ?? said.get('tags')).flatMap((one) => plainTextOf(one) ?? [])
  // An empty list leaves earlier tags alone; otherwise the hook noted last wins, so a route's own
  // tags replace those of its guards.
  if (tags.length > 0) contract.tags = tags
}

const route =
  (method: string): Native =>
  (call) => {
    const [path, handler = unknown, options] = call.args
    const { module, line } = call
    // Kept as a closure because the guards are known only from the `reading`; at the time of the
    // call just the route's own options are at hand.
    const read = (reading: Reading) => {
      const { contract, tracer, path } = reading
      for (const guard of reading.guards) noteHook(reading, guard)
      noteHook(reading, options)
      // Guards come before the route's options, so hooks run from the outside in. A function is
      // itself a hook; an object is searched for the hooks and macros it names.
      const guards = [...reading.guards, options].flatMap((one) =>
        oneOf(one).is === 'function' ? [one!] : hooksIn(tracer, one, module),
      )
      const answer = answerWith(contract)
      keepPromises(contract, () => {
        if (oneOf(handler).is === 'function') {
          const given = [outside('elysia.Context')]
          // `below` needs one path for each guard, and here they all get the route's own. Each
          // function is handed the same single context.
          followScript(
            { ...reading, guards, below: guards.map(() => path) },
            () => given,
            elysiaRequest,
            answer,
          )
        } else {
          // A value stands for a handler that gives it back.
          answer(handler)
          // There is no code to follow in a plain value, so the contract is marked by hand.
          contract.isFollowed = true
        }
      })
    }
    routerOf(call).add({
      is: 'route',
      route: { method, path: pathIn(path), module, line, handlers: [handler], read },
    })
    return call.self
  }

/** `app.group('/users', (app) => app.get(…))`, with what guards it between both. */
const group: Native = (call) => {
  // Serves `group('/users', fill)`, `group('/users', hook, fill)`, `guard(hook, fill)` and
  // `guard(hook)`: without a text in first place, all arguments are searched for the hook and the
  // function.
  const path = textOf(call.args[0])
  const router = Routers.of(call.tracer).make(style)
  const rest = call.args.slice(path === undefined ? 0 : 1)
  const hook = rest.find((one) => one.is === 'object')
  // Must come before `fill` is called, so that the guard stands ahead of the routes that `fill`
  // adds.
  if (hook) router.add({ is: 'guards', guards: [hook] })
  const fill = rest.find((one) => one.is === 'function')
  if (!fill) {
    // Without a function there is no inner scope: the hook goes on the instance itself and the new
    // router is dropped.
    if (hook) routerOf(call).add({ is: 'guards', guards: [hook] })
    return call.self
  }
  routerOf(call).add({ is: 'router', path: path ?? '', router })
  // The function gets an instance that holds the inner router, so its calls add routes there and
  // not to the outer one.
  call.tracer.call(fill, [routerValue(app, router)], call.module)
  return call.self
}

const use: Native = (call) => {
  for (const one of call.args.flatMap((arg) => (arg.is === 'list' ? arg.items : [arg]))) {
    // `app.use(import('./users'))`
    const other = oneOf(one.is === 'module' ? call.tracer.member(one, 'default', call.module) : one)
    const data = other.is === 'outside' ? other.data : undefined
    if (data instanceof Router) {
      // The path is empty because a plugin made with a `prefix` carries it on its own router. Its
      // hooks are taken after that, so they follow the plugin's routes in this router.
      routerOf(call).add({ is: 'router', path: '', router: data })
      takeHooks(call, data)
    } else if (other.is === 'function') call.tracer.call(other, [call.self ?? unknown], call.module)
  }
  return call.self
}

/**
 * Gives the whole group of inputs, such as all of the query, from the contract that is current
 * when the member is read.
 */
const part =
  (name: 'query' | 'path' | 'header') =>
  (_: Value, { contract }: Call['tracer']) => ({
    is: 'input' as const,
    input: contract[name],
  })

/** `status(404, 'Not found')`, also under its older name. */
const status: Native = ({ tracer, args }) => {
  const [code, value] = args
  tracer.contract.reply({ status: statusOf(code) ?? 'default', ...(value && { value }) })
  return unknown
}

export const elysia: Framework = {
  style,
  uses: /['"]elysia['"]/,
  calls: {
    ...each(`${app} elysia`, ({ tracer, args }: Call) => {
      const router = Routers.of(tracer).make(style, true)
      const said = membersOf(args[0])
      // Kept on the router and not written into each path, so it doesn't matter that the routes
      // are added later.
      router.prefix = pathIn(said.get('prefix'))
      router.tags = itemsOf(said.get('tags')).flatMap((one) => plainTextOf(one) ?? [])
      return routerValue(app, router)
    }),
    ...methodsOf([app], {
      ...Object.fromEntries(
        'get post put patch delete head options'.split(' ').map((name) => [name, route(name.toUpperCase())]),
      ),
      all: route('*'),
      // `route('get', '/users', list)` names its method first; that argument is cut off so that
      // the rest lines up with `get('/users', list)`. An unreadable method counts as `GET`.
      route: (call) =>
        route(plainTextOf(call.args[0])?.toUpperCase() ?? 'GET')({ ...call, args: call.args.slice(1) }),
      ...each('group guard', group),
      use,
      ...each('derive resolve mapDerive mapResolve', hook(true)),
      ...each('onBeforeHandle onRequest onTransform', hook(false)),
      as: handOn,
      macro,
      // Takes `model('user', schema)` as well as `model({ user: schema })`; a name given twice
      // keeps the later schema.
      model: (call) => {
        const [first, second] = call.args
        const name = plainTextOf(first)
        if (name && second) models(call.tracer).set(name, second)
        else for (const [key, value] of membersOf(first)) models(call.tracer).set(key, value)
        return call.self
      },
      ...each(
        'on onStop onAfterResponse mapResponse prefix compile listen state decorate onError onAfterHandle onStart onParse mount trace ws headers',
        ({ self }: Call) => self,
      ),
    }),
    ...each('elysia.Context.status elysia.Context.error elysia.status elysia.error', status),
    'elysia.Context.set.status=': ({ tracer, args }) => {
      tracer.contract.answers(statusOf(args[0]))
      return unknown
    },
    'elysia.Context.redirect': ({ tracer, args }) => {
      // Answers with 302 unless the second argument gives a status.
      tracer.contract.reply({ status: statusOf(args[1]) ?? '302' })
      return unknown
    },
    'elysia.NotFoundError': () => ({
      is: 'object',
      members: new Map<string, Value>([['status', { is: 'constant', value: 404 }]]),
    }),
  },
  members: {
    // `cookie.auth.value`; what is set there isn't read.
    'elysia.Cookies.*': (_, __, name) => outside('elysia.Cookie', { data: name }),
    'elysia.Cookie.value': (self, { contract }) => {
      // For `cookie.auth.value` the step before has kept `auth` in `data`, and here it becomes the
      // input of that name.
      const one = oneOf(self)
      const name = one.is === 'outside' && String(one.data)
      return name ? { is: 'input', input: contract.cookie.get(name) } : undefined
    },
    ...methodsOf(['elysia.Context'], {
      query: part('query'),
      params: part('path'),
      headers: part('header'),
      cookie: () => outside('elysia.Cookies'),
      body: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.bodyAs('application/json'),
      }),
    }),
  },
}
