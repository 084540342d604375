/*
 * Turns the calls a PHP program makes on Slim into routes, guards and contracts. An application or
 * group call gives a value with a router behind it, and calls such as `get`, `map` and `group` add
 * entries to that router. Each route from `add` carries `read`, which later works out its guards,
 * follows its handlers with a request and a response, and reports what they give back. Responses
 * are values that are copied at each step, while the body inside one is written in place. The list
 * of handlers of a route is shared between the route, its later guards and its name, so it must
 * stay the same array.
 */
import type { Contract } from '../../program/contract'
import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  hasHole,
  type Input,
  isKnown,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  type Typed,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, string } from '../../types/basics'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { allMethods, classOf } from '../marks'
import { brackets } from '../path-styles'
import { type Reading, type Router, Routers, routerValue } from '../routes'
import { statusOf } from '../status'
import { isKeyHeader } from '../ways-to-sign-in'
import { notePhpDocumented } from './documented'
import { methodIn } from './laravel-controllers'
import { listOfTexts } from './laravel-rules'
import { guardOfChain, servicesOf } from './slim-guards'
import { openFirst, readTables, startOf } from './slim-tables'

/**
 * The handlers of calls are registered under each of these names. `slim.App` is the one that
 * `group` and `AppFactory.create` give to their own values, so calls on those come back here.
 */
const apps = ['App', 'Slim', 'RouteCollectorProxy', 'RouteCollectorProxyInterface', 'Group', 'slim.App']

/** Before version 4, what was added to the application while a group was filled belonged to that. */
const filled = new WeakMap<Router, Router>()
/**
 * This looks just one step ahead, so `group` has to keep `filled` pointing from the application
 * straight to the innermost group being filled.
 */
const routerOf = ({ tracer, self }: Call) => {
  const router = Routers.of(tracer).behind(self, brackets)
  return filled.get(router) ?? router
}

/** Version 2 wrote `/users/:id(/:page)` and `/files/:path+`. */
function addressIn(value: Value | undefined): string {
  const path = pathIn(value)
  // An address with braces is in the newer form already, and its patterns may hold colons and
  // parentheses of their own, as `{id:[0-9]+}` does.
  if (path.includes('{') || !/:\w/.test(path)) return path
  // `/users/:id(/:page)` first becomes `/users/{id}(/{page})` and then `/users/{id}[/{page}]`;
  // `/files/:path+` becomes `/files/{path}`, without its plus.
  return path
    .replace(/:(\w+)\+?/g, '{$1}')
    .replaceAll('(', '[')
    .replaceAll(')', ']')
}

/** What was written before the response was made of another one stays, until more is written. */
interface Body {
  /**
   * Undefined as long as nothing was written into this body itself; `writtenIn` then goes back to
   * `before`.
   */
  value?: Value
  before?: Body
}
const writtenIn = ({ value, before }: Body): Value | undefined => value ?? (before && writtenIn(before))

/** A response is never changed: each call gives another one. */
interface Made {
  /**
   * `read` takes a missing status for `200`, and gives no reply at all for `default`.
   */
  status?: string
  /**
   * Where this is missing, `read` chooses by what was written: HTML for text, JSON for the rest.
   */
  mediaType?: string
  body: Body
  /** The program's own class of responses. */
  types?: readonly Typed[]
}
const response = (data: Made): Value =>
  outside('slim.Response', { data, ...(data.types && { types: data.types }) })
const madeIn = ({ self }: Call): Made => {
  // The value is missing where the call has no data behind it; what follows then starts from an
  // empty response.
  const made = (self as Outside).data as Made | undefined
  // What is written into the first one later belongs to another answer.
  const value = made && writtenIn(made.body)
  // The value is taken out now and put into a new object. Linking to `made.body` instead would let
  // a later `write` on the old response show up in this one, as `write` changes its body in place.
  return { ...made, body: value ? { before: { value } } : {} }
}

/** What was sent, wherever that stands. */
const sentIn = (contract: Contract) =>
  /^(?:POST|PUT|PATCH)$/.test(contract.method) ? contract.bodyAs('application/json') : contract.query

/** `$request->getQueryParam('page')` */
const partOf =
  (whole: (contract: Contract) => Input): Native =>
  ({ tracer, args }) => {
    // A name that can't be read, such as one put together while running, gives an unknown value
    // and adds no parameter.
    const name = plainTextOf(args[0])
    return name === undefined ? unknown : { is: 'input', input: whole(tracer.contract).get(name) }
  }

/** What a request or a response of the program's own can do besides: `$request->getView()`. */
const ownMethod: Native = ({ tracer, self, args, data, module }) => {
  const one = oneOf(self)
  // The types come from what the handler declares for its first two parameters; `read` puts them
  // there. Without one, there is no class to look in.
  const typed = one.is === 'outside' ? one.types?.[0] : undefined
  const type = typed && classOf(tracer, { is: 'instance', typed })
  const method = type && allMethods(tracer, type).find(({ code }) => code.name === data)
  if (!method) return undefined
  const { contract } = tracer
  const { isShown } = contract
  const found = tracer.call({ ...method, self: one }, args, module)
  // It has the whole request, and mostly gives back a part of it.
  contract.isShown = isShown
  const { returns } = method.code
  // An unknown result, or an outside one without data, says less than the declared return type, so
  // an instance of that type takes its place. A response has data and is kept as it is.
  const isMere = !isKnown(found) || (found.is === 'outside' && found.data === undefined)
  return returns && isMere ? tracer.instance({ type: returns, module: method.scope.module }) : found
}

function read(reading: Reading): void {
  const { contract } = reading
  const { guards, route } = reading
  const { handlers } = route
  // The name is looked up by the array of handlers itself, not by what is in it. `setName` stores
  // it under the same array, so a copy made on the way would lose it.
  contract.guards.push(guardOfChain(reading, [...guards, ...handlers], names.get(handlers)))
  const args: Value = { is: 'input', input: contract.path }
  // Others are handed the variables of the address, each by itself.
  const own = oneOf(handlers.at(-1))
  // The last handler is what answers; those before it are guards. For `/users/{id}`, a `function
  // ($id)` has `id` in the address and is handed that variable, while `function ($request,
  // $response)` has no such match and gets request, response and arguments. One without parameters
  // counts as the second kind.
  const parts = own.is === 'function' ? own.code.parameters.map(({ name }) => name) : []
  const isPlain = parts.length > 0 && parts.every((name) => reading.path.includes(`{${name}}`))
  // A declared type goes along with the request and the response, so that `ownMethod` can find
  // methods of the program's own classes. A handler with fewer parameters leaves the empty
  // defaults.
  const [forRequest = {}, forResponse = {}] =
    own.is === 'function'
      ? own.code.parameters.map(({ type }) => (type ? { types: [{ type, module: own.scope.module }] } : {}))
      : []
  followHandlers(
    reading,
    () =>
      isPlain
        ? parts.map((name) => ({ is: 'input', input: contract.path.get(name) }))
        : [outside('slim.Request', forRequest), response({ body: {}, ...forResponse }), args],
    (value) => {
      // Handlers and guards may give back other things, and those are no answer.
      if (value.is !== 'outside' || value.path !== 'slim.Response') return
      const { status = '200', mediaType, body } = value.data as Made
      // `withStatus` says this for a status it can't read while an error is being caught.
      if (status === 'default') return
      const written = writtenIn(body)
      const isJson = oneOf(written).is !== 'text'
      contract.reply({
        status,
        ...(written && {
          value: written,
          mediaType: mediaType ?? (isJson ? 'application/json' : 'text/html'),
        }),
      })
    },
  )
  // What its middleware reads to find out who is asking is no parameter.
  for (const name of contract.header.members.keys())
    if (isKeyHeader.test(name)) contract.header.members.delete(name)
  // This comes last, when the contract already holds what the code itself says.
  notePhpDocumented(reading, own)
}

/** `UserAction::class`, `[Users::class, 'show']`, `'Users:show'` */
function handlerOf(call: Call, value: Value | undefined): Value {
  const one = oneOf(value)
  // A class is asked for `__invoke` first and for `action` only where that is no function.
  if (one.is === 'type') {
    // Actions may share their `__invoke`, which keeps the request and calls one of their own.
    const own = methodIn(call, one, '__invoke')
    return own.is === 'function' ? own : methodIn(call, one, 'action')
  }
  // `[Users::class, 'show']` gives the method `show` of the first item; where the second is
  // missing or unreadable, `__invoke` is taken.
  if (one.is === 'list') return methodIn(call, one.items[0], plainTextOf(one.items[1]) ?? '__invoke')
  if (one.is !== 'text') return one
  // `Users:show` asks for `show`, and `Users` alone for `__invoke`.
  const [, name = '__invoke'] = one.text.split(':')
  return methodIn(call, classIn(call, one.text), name)
}

/** `'\\Shop\\Orders:show'` */
function classIn({ tracer }: Call, said: string): Value | undefined {
  // `\Shop\Orders:show` loses its method and its first backslash and becomes `Shop` and `Orders`;
  // then `short` is `Orders` and `home` is `Shop`.
  const path = said.replace(/:.*/, '').replace(/^\\/, '').split('\\')
  const short = path.at(-1)!
  const all = tracer.program.defining('php', short)
  const home = path.slice(0, -1).join('\\')
  const own = all.filter(({ code }) => code.space === home)
  // A class in the very namespace goes first. Where none is there, one with the same short name
  // elsewhere will do, and if that fails too, the result is undefined.
  return (own.length > 0 ? own : all).flatMap((other) => other.types.get(short) ?? [])[0]
}

/** What a program can go on with after it has added a route. */
interface Added {
  /**
   * The same array as in the routes already added: what is put into it later, such as a guard,
   * reaches them as well.
   */
  handlers: Value[]
  /** Lets it answer other methods, too. */
  answer(methods: readonly string[]): void
}

/** Guards of version 2 stand between the address and what answers. */
const add = (call: Call, methods: readonly string[], [path, ...handlers]: readonly Value[]): Value => {
  const { module, line } = call
  const router = routerOf(call)
  // The last one answers and those before it are guards. With a single handler there are no
  // guards.
  const own = handlers.map((one, at) =>
    at < handlers.length - 1 ? guardOf(call, one) : handlerOf(call, one),
  )
  // Keeps a method from being added twice, as when `via` names one that the route has already.
  const known = new Set<string>()
  const answer = (asked: readonly string[]) => {
    for (const method of asked) {
      if (known.has(method)) continue
      known.add(method)
      // Each method gets a route of its own, but all of them share `own`, which lets
      // `slim.Route.add` and `setName` work after the routes were added.
      const route = { method, path: addressIn(path), module, line, handlers: own, read }
      router.add({ is: 'route', route })
    }
  }
  answer(methods)
  return outside('slim.Route', { data: { handlers: own, answer } satisfies Added })
}

/** What the program calls the routes with these handlers. */
const names = new WeakMap<readonly Value[], string>()
const addedIn = ({ self }: Call) => (self as Outside).data as Added
const inCapitals = (names: readonly string[]) => names.map((one) => one.toUpperCase())

const route =
  (method: string): Native =>
  (call) =>
    add(call, [method], call.args)

/**
 * The calls build on each other through the names of their values: `get` gives a `slim.Route`,
 * whose `add`, `via` and `setName` are found under that name further down. A renamed value has to
 * be renamed in both places.
 */
export const slim: Framework = {
  style: brackets,
  // Packages build on it, and have an application of another name.
  uses: /\bSlim\\(?:App|Factory|Routing|Interfaces|Slim)\b|\$app->group\(\s*['"]/,
  prepare: openFirst,
  readAll: (tracer, modules) => {
    const named = (name: string, module: Module): Value => {
      // Nothing but the tracer and the module is set here, so looking up a handler by its name
      // must not come to need more of the call.
      const call = { tracer, module } as Call
      const found = handlerOf(call, { is: 'text', text: name })
      // A class named in a table may answer by `process`, which `handlerOf` doesn't try by itself.
      return found.is === 'function' ? found : handlerOf(call, { is: 'text', text: `${name}:process` })
    }
    readTables(tracer, modules, named, read)
  },
  calls: {
    ...each('AppFactory.create AppFactory.createFromContainer Bridge.create App Slim', ({ tracer }: Call) =>
      routerValue('slim.App', Routers.of(tracer).make(brackets, true)),
    ),
    ...methodsOf(apps, {
      ...Object.fromEntries(
        'get post put patch delete options'.split(' ').map((name) => [name, route(name.toUpperCase())]),
      ),
      any: route('*'),
      redirect: ({ self, tracer, args, module, line }) => {
        // In version 2, it sent away who was asking.
        if (args.length < 2 || oneOf(args[1]).is === 'constant') return unknown
        const status = statusOf(args[2]) ?? '302'
        // There is no handler to follow, so this takes the place of the `read` above and replies
        // with the status alone.
        const read = ({ contract }: Reading) => contract.reply({ status })
        const found = { method: 'GET', path: pathIn(args[0]), module, line, handlers: [], read }
        Routers.of(tracer).behind(self, brackets).add({ is: 'route', route: found })
        return unknown
      },
      // Version 2 said the methods afterwards: `map('/users', …)->via('GET', 'POST')`.
      map: (call) => {
        const methods = listOfTexts(call.args[0])
        // With the address first, as in `map('/users', …)`, no method is known yet and no route is
        // added until `via` names some. With a list first, `map(['get', 'post'], '/users', …)`
        // adds `GET` and `POST` at once.
        return oneOf(call.args[0]).is === 'text'
          ? add(call, [], call.args)
          : add(call, inCapitals(methods), call.args.slice(1))
      },
      group: (call) => {
        const router = Routers.of(call.tracer).make(brackets)
        const [path, ...rest] = call.args
        // Asked before `filled` changes below; afterwards the application would lead to the new
        // group, which would then be added to itself.
        const outer = routerOf(call)
        outer.add({ is: 'router', path: addressIn(path), router })
        // What stands between the address and the function that fills the group guards all of the
        // group.
        if (rest.length > 1) router.guard(rest.slice(0, -1).map((one) => guardOf(call, one)))
        const value = routerValue('slim.App', router)
        const fill = handlerOf(call, rest.at(-1))
        // A function with no parameters isn't handed the group, so its routes are added to `$this`
        // or to the application it already knows.
        if (fill.is === 'function' && fill.code.parameters.length === 0) {
          // Before version 4, `$this` was the group there, and so was the application.
          const app = Routers.of(call.tracer).behind(call.self, brackets)
          filled.set(app, router)
          call.tracer.call({ ...fill, self: value }, [value], call.module)
          // Puts back what was there before. For a group within a group, the application must lead
          // to the outer one again, or the routes that follow would land in the inner one; at the
          // top, the entry goes away altogether.
          if (outer === app) filled.delete(app)
          else filled.set(app, outer)
        } else call.tracer.call(fill, [value], call.module)
        return outside('slim.Group', { data: router })
      },
      setBasePath: (call) => {
        const own = pathIn(call.args[0])
        // An address with a part that can't be read is replaced by what the place of the first
        // file tells, `/api/v1` for `public/api/v1/index.php`. Where that tells nothing either,
        // the address stays as it was read.
        routerOf(call).prefix = (hasHole(own) ? startOf(call.tracer, call.module) : undefined) ?? own
        return call.self
      },
      add: (call) => {
        // Put in front, so that the guards also stand before routes added earlier. Slim runs what
        // was added last first, and the order of the entries follows that.
        routerOf(call).entries.unshift({ is: 'guards', guards: call.args.map((one) => guardOf(call, one)) })
        return call.self
      },
    }),
    ...each(apps.map((one) => `${one}.getContainer`).join(' '), () => outside('Container')),
    'Container.set': ({ tracer, args: [name, value] }) => {
      const said = plainTextOf(name)
      // Without a readable name there is nothing to find it by later, so it isn't kept.
      if (said && value) servicesOf(tracer).set(said, oneOf(value))
      return unknown
    },
    'Container.get': ({ tracer, args, module }) => {
      const made = servicesOf(tracer).get(plainTextOf(args[0]) ?? '')
      // A function is a recipe, run when the service is asked for; other values are given back as
      // they were set.
      return made?.is === 'function' ? tracer.call(made, [], module) : made
    },
    'slim.Group.add': (call) => {
      Routers.of(call.tracer)
        .behind(call.self, brackets)
        .entries.unshift({ is: 'guards', guards: call.args.map((one) => guardOf(call, one)) })
      return call.self
    },
    // A guard of one route runs before its handler.
    'slim.Route.add': (call) => {
      // The guards go to the front because `read` takes the last handler for the one that answers.
      addedIn(call).handlers.unshift(...call.args.map((one) => guardOf(call, one)))
      return call.self
    },
    'slim.Route.via': (call) => {
      // Names that can't be read drop out, and the others are added as `GET` or `POST` whatever
      // their case.
      addedIn(call).answer(inCapitals(call.args.flatMap((one) => plainTextOf(one) ?? [])))
      return call.self
    },
    // Names of methods mean the same in small letters.
    ...each('slim.Route.setName slim.Route.setname slim.Route.name', ((call) => {
      const name = plainTextOf(call.args[0])
      // Stored under the array itself, where `read` looks it up for the guards.
      if (name) names.set(addedIn(call).handlers, name)
      return call.self
    }) as Native),
    ...each('slim.Route.setArgument slim.Route.conditions', ({ self }: Call) => self),
    ...methodsOf(['slim.Request'], {
      getQueryParams: ({ tracer }) => ({ is: 'input', input: tracer.contract.query }),
      getParsedBody: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
      getBody: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
      getCookieParams: ({ tracer }) => ({ is: 'input', input: tracer.contract.cookie }),
      // Version 3 gave each part by its name, too.
      getQueryParam: partOf(({ query }) => query),
      getCookieParam: partOf(({ cookie }) => cookie),
      getParsedBodyParam: partOf((contract) => contract.bodyAs('application/json')),
      getParam: partOf(sentIn),
      getParams: ({ tracer }) => ({ is: 'input', input: sentIn(tracer.contract) }),
      getUploadedFiles: ({ tracer }) => ({
        is: 'input',
        input: tracer.contract.bodyAs('multipart/form-data'),
      }),
      ...each('getHeaderLine getHeader', (({ tracer, args }) => {
        const name = plainTextOf(args[0])
        // A header that turns out to carry a key is taken out again at the end of `read`.
        return name ? { is: 'input', input: tracer.contract.header.get(name) } : unknown
      }) as Native),
      getAttribute: ({ tracer, args }) => {
        const name = plainTextOf(args[0])
        // Variables of the address are attributes of the request in Slim, so the name is looked up
        // in the path.
        return name ? { is: 'input', input: tracer.contract.path.get(name) } : unknown
      },
      getMethod: ({ tracer }) => tracer.contract.methodAsked,
      '*': ownMethod,
    }),
    ...methodsOf(['slim.Response'], {
      // Hands out the body itself, no copy: `write` on it has to change what this response holds.
      getBody: ({ self }) =>
        outside('slim.Body', { data: ((self as Outside).data as Made | undefined)?.body ?? {} }),
      // `$response->withStatus($error->getCode())` is an error, whichever.
      withStatus: (call) =>
        response({
          ...madeIn(call),
          status: statusOf(call.args[0]) ?? (call.tracer.isCatching ? 'default' : '200'),
        }),
      ...each('withHeader withAddedHeader', ((call) => {
        const [name, value] = call.args.map(plainTextOf)
        // `application/json; charset=utf-8` is kept as `application/json`. Any other header gives
        // a new response with the same status, type and content.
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
      // The body starts empty, so nothing written before is reported along with the redirect.
      withRedirect: (call) => response({ ...madeIn(call), body: {}, status: '302' }),
      ...each('withFile withFileDownload', ((call) =>
        response({
          ...madeIn(call),
          body: { value: shaped(binary) },
          mediaType: 'application/octet-stream',
        })) as Native),
      '*': ownMethod,
    }),
    'slim.Body.write': ({ self, args }) => {
      const body = (self as Outside).data as Body
      // Changes the body in place, and with it the response it came from. Even a call without
      // arguments leaves an unknown value, so that something counts as written.
      body.value = args[0] ?? unknown
      return unknown
    },
    ...each('Response', () => response({ body: {} })),
    // `$this->view->render($response, 'cars.html', $cars)`
    ...each('any.render any.Render', (({ args: [first] }) => {
      const one = oneOf(first)
      // `render` is a common name; only one that is handed a Slim response first is meant here.
      if (one.is !== 'outside' || one.path !== 'slim.Response')
        return undefined
        // It writes into that, which may be given back as it is.
      ;(one.data as Made).body.value = text('')
      return response({ ...(one.data as Made), body: { value: shaped(string) }, mediaType: 'text/html' })
    }) as Native),
  },
}

/** A guard is a function, or a class with a `process` method or one that can be called. */
const guardOf = (call: Call, value: Value): Value => {
  const said = oneOf(value)
  // The container makes what is only named: `->add('Shop\\SignedIn')`
  const one =
    said.is === 'text' ? (classIn(call, said.text) ?? servicesOf(call.tracer).get(said.text) ?? said) : said
  const isClass = one.is === 'type' || (one.is === 'object' && one.type)
  // `process` is tried before `__invoke`, so a class that has both is followed through `process`.
  const found = isClass ? ['process', '__invoke'].map((name) => methodIn(call, one, name)) : []
  // Where neither method is found, the value itself is given back, so that the guard isn't lost
  // from the list.
  return found.find(({ is }) => is === 'function') ?? one
}
