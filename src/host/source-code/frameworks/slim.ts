import { type Call, methodsOf, type Native } from '../program/natives'
import {
  hasHole,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'
import type { Framework } from './framework'
import { methodIn } from './laravel-routes'
import { listOfTexts } from './laravel-rules'
import { brackets } from './path-styles'
import { type Reading, Routers, routerValue } from './routes'
import { followHandlers } from './script-handlers'
import { signInIn, signInWithCookie } from './sign-ins'
import { openFirst, readTables, startOf } from './slim-tables'
import { statusOf } from './status'

const apps = ['App', 'RouteCollectorProxy', 'RouteCollectorProxyInterface', 'Group', 'slim.App']
const routerOf = ({ tracer, self }: Call) => Routers.of(tracer).behind(self, brackets)

/** A response is never changed: each call gives another one. What is written goes into the one body of all. */
interface Made {
  /**
   * Left out until something sets it; `read` then replies with 200.
   */
  status?: string
  mediaType?: string
  /**
   * The `with…` methods spread the old data, so the copies keep this very object, and a write to
   * it shows in responses derived earlier or later. `withJson` is the exception: it starts a fresh
   * body.
   */
  body: { value?: Value }
}
const response = (data: Made): Value => outside('slim.Response', { data })
const madeIn = ({ self }: Call): Made => ((self as Outside).data as Made | undefined) ?? { body: {} }

/**
 * `auth` followed by `or` does not count unless `is` or `iz` comes next: `Authenticate` and
 * `Authorize` match, `AuthorList` does not.
 */
const asksByName = /auth(?!or(?!i[sz]))|log(?:ged)?_?in|jwt|token/i
const isLenient = /optional|maybe|guest|anonymous|public/i
/** It sends those away who have not signed in, or leads them to where people do. */
const sendsAway = /\b401\b|unauthori[sz]ed|(?:log(?:ged)?_?in|logged)\b.*\b30[237]\b/is

/**
 * A guard that is no function yields an empty text, which `looksAtAddress` cannot match, so `read`
 * keeps such a guard.
 */
const sourceOf = ({ tracer }: Reading, guard: Value): string => {
  const one = oneOf(guard)
  if (one.is !== 'function') return ''
  return tracer.program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine)
}

/** It lets some addresses pass. */
const looksAtAddress = /\bif\s*\([^{;]{0,300}(?:getPath\(|\$\w*(?:path|uri|url)\b)/i

/** `class Authenticate { public function __invoke(…) }` in the way says how people sign in. */
function noteGuard({ contract, tracer }: Reading, guard: Value): void {
  const one = oneOf(guard)
  if (one.is !== 'function') return
  const { code, scope } = one
  // The class is found by its lines enclosing those of the function. Its whole text is then
  // searched, since the refusal or the token may be handled in a helper beside `__invoke`.
  const around = [...scope.module.types.values()].find(
    ({ code: { line, lastLine } }) => line <= code.line && code.lastLine <= lastLine,
  )
  const { line, lastLine } = around?.code ?? code
  const source = tracer.program.excerpt(scope.module.path, line, lastLine)
  // The name of the class comes first, because `__invoke` or `process` would tell nothing about
  // signing in.
  const name = around?.code.name ?? one.name ?? code.name
  // The name must suggest signing in, must not suggest leniency, and the source must show a
  // refusal. `OptionalAuth` stops at the second test even if its source mentions 401.
  if (!asksByName.test(name) || isLenient.test(name) || !sendsAway.test(source)) return
  // Without a scheme that `signInIn` recognises, a source that mentions a session or login counts
  // as PHP's session cookie. Otherwise nothing is noted.
  const how = signInIn(source) ?? (/session|login/i.test(source) ? signInWithCookie('PHPSESSID') : undefined)
  if (how) contract.signedInBy(how)
}

function read(reading: Reading): void {
  const { contract } = reading
  // Whom a guard refuses that looks at addresses, nobody here can tell.
  const guards = reading.guards.filter((one) => !looksAtAddress.test(sourceOf(reading, one)))
  // A shorter list means a guard was dropped above, so the contract records that sign-in is
  // uncertain instead of claiming a refusal.
  if (guards.length < reading.guards.length) contract.gaps.add('auth-unknown')
  // The last handler answers the request; those before it were put there by `slim.Route.add` and
  // are guards of this one route.
  for (const guard of [...guards, ...reading.route.handlers.slice(0, -1)]) noteGuard(reading, guard)
  const args: Value = { is: 'input', input: contract.path }
  // The spread replaces the guards by the filtered list, so the dropped ones are not followed
  // either.
  followHandlers(
    { ...reading, guards },
    () => [outside('slim.Request'), response({ body: {} }), args],
    (value) => {
      // A handler may yield something else than a response, such as an unknown value. That gives
      // no reply.
      if (value.is !== 'outside' || value.path !== 'slim.Response') return
      const { status = '200', mediaType, body } = value.data as Made
      // A body that is not plain text is taken for JSON and plain text for HTML, unless a
      // `Content-Type` was set. With nothing written, neither value nor media type is reported.
      const isJson = oneOf(body.value).is !== 'text'
      contract.reply({
        status,
        ...(body.value && {
          value: body.value,
          mediaType: mediaType ?? (isJson ? 'application/json' : 'text/html'),
        }),
      })
    },
  )
}

/** `UserAction::class`, `[Users::class, 'show']`, `'Users:show'` */
function handlerOf(call: Call, value: Value | undefined): Value {
  // Brings the notations of a handler to the function behind them. A value that is neither class,
  // list nor text comes back as it is, which covers closures.
  const one = oneOf(value)
  if (one.is === 'type') {
    // Actions may share their `__invoke`, which keeps the request and calls one of their own.
    const own = methodIn(call, one, '__invoke')
    return own.is === 'function' ? own : methodIn(call, one, 'action')
  }
  // The list holds the class and then the method; if the second item is no readable text,
  // `__invoke` is taken.
  if (one.is === 'list') return methodIn(call, one.items[0], plainTextOf(one.items[1]) ?? '__invoke')
  if (one.is !== 'text') return one
  // `'Users:show'` gives `Users` and `show`, while `'Users'` alone falls back to `__invoke`.
  const [type = '', name = '__invoke'] = one.text.split(':')
  // Classes are looked up by their last name: `App\Action\Users` becomes `Users`. If several
  // namespaces define one, the first found is used.
  const short = type.split('\\').at(-1)!
  return methodIn(
    call,
    call.tracer.program.defining('php', short).flatMap((other) => other.types.get(short) ?? [])[0],
    name,
  )
}

const add = (call: Call, methods: readonly string[], [path, handler]: readonly Value[]): Value => {
  const { module, line } = call
  // One array serves the routes of all methods and is also the `data` of the returned
  // `slim.Route`. For `map(['GET', 'POST'], '/a', $h)->add($g)` both routes first hold `[h]` and
  // then `[g, h]`. With an array per route, the later `add` would miss them.
  const guards: Value[] = []
  for (const method of methods)
    routerOf(call).add({
      is: 'route',
      route: { method, path: pathIn(path), module, line, handlers: guards, read },
    })
  guards.push(handlerOf(call, handler))
  return outside('slim.Route', { data: guards })
}

const route =
  (method: string): Native =>
  (call) =>
    add(call, [method], call.args)

export const slim: Framework = {
  style: brackets,
  uses: /\bSlim\\(?:App|Factory|Routing|Interfaces)\b/,
  prepare: openFirst,
  readAll: (tracer, modules) => {
    const named = (name: string, module: Module): Value => {
      // `handlerOf` needs just the tracer and the module for a text, so the rest of the call is
      // left out.
      const call = { tracer, module } as Call
      const found = handlerOf(call, { is: 'text', text: name })
      // A class without a callable `__invoke` or `action` may still be middleware, so `Auth` is
      // tried again as `Auth:process`.
      return found.is === 'function' ? found : handlerOf(call, { is: 'text', text: `${name}:process` })
    }
    readTables(tracer, modules, named, read)
  },
  calls: {
    ...each(
      'AppFactory.create AppFactory.createFromContainer Bridge.create App \\Slim\\App',
      ({ tracer }: Call) => routerValue('slim.App', Routers.of(tracer).make(brackets, true)),
    ),
    ...methodsOf(apps, {
      ...Object.fromEntries(
        'get post put patch delete options'.split(' ').map((name) => [name, route(name.toUpperCase())]),
      ),
      any: route('*'),
      redirect: ({ self, tracer, args, module, line }) => {
        const status = statusOf(args[2]) ?? '302'
        // There is no handler to follow, so this route brings its own `read`, which replies with
        // the status alone.
        const read = ({ contract }: Reading) => contract.reply({ status })
        const found = { method: 'GET', path: pathIn(args[0]), module, line, handlers: [], read }
        Routers.of(tracer).behind(self, brackets).add({ is: 'route', route: found })
        return unknown
      },
      // The methods come first here, so path and handler are moved up one place to fit `add`.
      map: (call) =>
        add(
          call,
          listOfTexts(call.args[0]).map((one) => one.toUpperCase()),
          call.args.slice(1),
        ),
      group: (call) => {
        const router = Routers.of(call.tracer).make(brackets)
        routerOf(call).add({ is: 'router', path: pathIn(call.args[0]), router })
        const value = routerValue('slim.App', router)
        // Before version 4, `$this` was the group there.
        const fill = handlerOf(call, call.args[1])
        // A closure without parameters can reach the group through `$this` alone, so it is bound
        // to the group. Other functions receive it as their argument.
        const isBound = fill.is === 'function' && fill.code.parameters.length === 0
        call.tracer.call(isBound ? { ...fill, self: value } : fill, [value], call.module)
        // The returned value carries the router of the group, so a following `->add(…)` guards the
        // group and not the app around it.
        return outside('slim.Group', { data: router })
      },
      setBasePath: (call) => {
        const own = pathIn(call.args[0])
        // If part of the base path is not known, `startOf` may still supply it; failing that, the
        // path with its hole stays.
        routerOf(call).prefix = (hasHole(own) ? startOf(call.tracer, call.module) : undefined) ?? own
        return call.self
      },
      add: (call) => {
        // Guards go before the entries already there, because Slim runs the middleware added last
        // first. Adding A and then B leaves `[B, A, …routes]`.
        routerOf(call).entries.unshift({ is: 'guards', guards: call.args.map((one) => guardOf(call, one)) })
        return call.self
      },
    }),
    'slim.Group.add': (call) => {
      Routers.of(call.tracer)
        .behind(call.self, brackets)
        .entries.unshift({ is: 'guards', guards: call.args.map((one) => guardOf(call, one)) })
      return call.self
    },
    // A guard of one route runs before its handler.
    'slim.Route.add': (call) => {
      ;((call.self as Outside).data as Value[]).unshift(...call.args.map((one) => guardOf(call, one)))
      return call.self
    },
    // Names of methods mean the same in small letters.
    ...each('slim.Route.setName slim.Route.setname slim.Route.setArgument', ({ self }: Call) => self),
    ...methodsOf(['slim.Request'], {
      getQueryParams: ({ tracer }) => ({ is: 'input', input: tracer.contract.query }),
      getParsedBody: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
      getBody: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
      getCookieParams: ({ tracer }) => ({ is: 'input', input: tracer.contract.cookie }),
      getUploadedFiles: ({ tracer }) => ({
        is: 'input',
        input: tracer.contract.bodyAs('multipart/form-data'),
      }),
      ...each('getHeaderLine getHeader', (({ tracer, args }) => {
        const name = plainTextOf(args[0])
        return name ? { is: 'input', input: tracer.contract.header.get(name) } : unknown
      }) as Native),
      // Slim also offers the arguments of a route as attributes of the request, so
      // `getAttribute('id')` is read as the path parameter `id`.
      getAttribute: ({ tracer, args }) => {
        const name = plainTextOf(args[0])
        return name ? { is: 'input', input: tracer.contract.path.get(name) } : unknown
      },
      getMethod: ({ tracer }) => tracer.contract.methodAsked,
    }),
    ...methodsOf(['slim.Response'], {
      // Hands out the body object itself and not a copy, so that `slim.Body.write` changes what
      // this response will reply.
      getBody: (call) => outside('slim.Body', { data: madeIn(call).body }),
      withStatus: (call) => response({ ...madeIn(call), status: statusOf(call.args[0]) ?? '200' }),
      ...each('withHeader withAddedHeader', ((call) => {
        // `Content-Type` is the one header that matters here, and its parameters are cut off:
        // `text/csv; charset=utf-8` becomes `text/csv`.
        const [name, value] = call.args.map(plainTextOf)
        return response({
          ...madeIn(call),
          ...(name?.toLowerCase() === 'content-type' && value && { mediaType: value.split(';')[0]! }),
        })
      }) as Native),
      // The name that version 3 had for all of it.
      withJson: (call) =>
        response({
          ...madeIn(call),
          body: { value: call.args[0] ?? unknown },
          mediaType: 'application/json',
          ...(statusOf(call.args[1]) && { status: statusOf(call.args[1])! }),
        }),
      withRedirect: (call) => response({ ...madeIn(call), status: '302' }),
    }),
    'slim.Body.write': ({ self, args }) => {
      const body = (self as Outside).data as Made['body']
      // The value is replaced, not appended: after several writes the last one stands.
      body.value = args[0] ?? unknown
      return unknown
    },
    ...each('Response', () => response({ body: {} })),
  },
}

/** A guard is a function, or a class with a `process` method or one that can be called. */
const guardOf = (call: Call, value: Value): Value => {
  const one = oneOf(value)
  const isClass = one.is === 'type' || (one.is === 'object' && one.type)
  // `process` wins where a class has both methods. If neither is found, the value itself stays in
  // the list of guards.
  const found = isClass ? ['process', '__invoke'].map((name) => methodIn(call, one, name)) : []
  return found.find(({ is }) => is === 'function') ?? one
}
