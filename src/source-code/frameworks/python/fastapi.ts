/*
 * Models how a FastAPI program builds its application: calls that make applications and routers,
 * add routes, include or mount routers and handle errors are carried out on `Router` objects. A
 * route decorator works in two steps, first a value that remembers router, path and options, then
 * a call of that value with the function below it; `add_api_route` does both at once. Both ways
 * end in `addRoute`, whose routes fill their contracts only when `read` is called. The `fastapi`
 * object joins these natives with those for responses, sign-ins, accounts, pagination and
 * middleware.
 */
import { isFirstVersion } from '../../libraries/python-pydantic'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  itemsOf,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each, integer, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { braces } from '../path-styles'
import { type Router, Routers, routerIn, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { adds, errorHandling, marks, noteListed } from './error-handlers'
import { type Named, read, tagsIn } from './fastapi-arguments'
import { paginationCalls } from './fastapi-pagination'
import { usualResponse } from './fastapi-responses'
import { schemeCalls } from './fastapi-schemes'
import { accountKnowledge } from './fastapi-users'
import { listedMiddleware, middleware } from './middleware'
import { responseIn, starletteResponses } from './responses'
import { starletteRequests } from './starlette-requests'

const style = braces(true)
const routers = ['fastapi.FastAPI', 'fastapi.APIRouter']
/**
 * Each word becomes a decorator of applications and routers, and its upper case the method of the
 * route.
 */
const methods = 'get post put patch delete head options'.split(' ')
const routerOf = routerWith(style)

const make =
  (isApp: boolean): Native =>
  (call) => {
    const { tracer, named } = call
    schemasOf(tracer).habits.lacksNulls = isFirstVersion(tracer)
    const router = Routers.of(tracer).make(style, isApp)
    // An application takes `prefix=` as one more of its own extras, and answers without it.
    if (!isApp) router.prefix = pathIn(named.get('prefix'))
    router.root = rootIn(named)
    router.tags = tagsIn(named)
    // One entry holds all that surrounds the routes: middleware first, then dependencies, then
    // what is said about usual responses.
    router.add({
      is: 'guards',
      guards: [
        ...listedMiddleware(named.get('middleware')),
        ...itemsOf(named.get('dependencies')),
        ...usualResponse(named),
      ],
    })
    const value = routerValue(isApp ? routers[0]! : routers[1]!, router)
    noteListed(call, answersErrors)
    // What runs when the application starts may add routes to it.
    const first = oneOf(named.get('lifespan'))
    // Runs last, when prefix, root, tags and guards are set, and is given the same value that the
    // program gets. So routes added during startup land in this router.
    if (first.is === 'function') tracer.call(first, [value], call.module)
    return value
  }

/** `FastAPI(root_path='/api')`, `FastAPI(servers=[{'url': '/api'}])` */
function rootIn(named: Named): string {
  // Only the first server is looked at, and only an address that starts with a slash counts: one
  // with a host gives no root. `root_path` wins unless it is empty. Slashes at the end are cut, so
  // '/api/' gives '/api' and '/' gives an empty text.
  const server = textOf(membersOf(itemsOf(named.get('servers'))[0]).get('url'))
  const said = textOf(named.get('root_path')) || (server?.startsWith('/') ? server : '')
  return said.replace(/\/+$/, '')
}

const answersErrors = {
  given: [outside('fastapi.Request')],
  // A handler's value that is not recognised as a response adds no reply.
  answer: ({ contract }: Tracing, value: Value) => {
    const response = responseIn(value)
    if (response) contract.reply(response)
  },
}

/** What `@app.websocket('/chat')` is kept as. */
const upgrading = 'websocket'

/** `@app.get('/users')` waits for the function that it stands above. */
const decorator =
  (method: string | undefined): Native =>
  (call) =>
    outside('fastapi.decorator', {
      data: {
        router: routerOf(call),
        path: pathIn(call.args[0] ?? call.named.get('path')),
        method,
        named: call.named,
        line: call.line,
      },
    })

/**
 * The second step of a decorator: `args[0]` is the function below it. It is given back unchanged,
 * so decorators can be stacked and the name still means the function.
 */
const decorated: Native = ({ args, data, module }) => {
  const { router, path, method, named, line } = data as {
    router: Router
    path: string
    method?: string
    named: Named
    line: number
  }
  addRoute(router, path, method, named, args[0] ?? unknown, module, line)
  return args[0]
}

function addRoute(
  router: Router,
  path: string,
  method: string | undefined,
  named: Named,
  handler: Value,
  module: Module,
  line: number,
): void {
  // The method of the decorator wins, then `methods=`, then GET. With `methods=['GET', 'post']`
  // two routes are added, GET and POST, which share path, handler and options. Methods that can't
  // be read are skipped.
  const said = itemsOf(named.get('methods')).flatMap((one) => plainTextOf(one) ?? [])
  for (const one of method ? [method] : said.length > 0 ? said : ['GET']) {
    // A websocket opens with a GET request that is answered by 101, so it is listed under GET and
    // marked as upgraded when read.
    const isUpgraded = one === upgrading
    router.add({
      is: 'route',
      route: {
        method: isUpgraded ? 'GET' : one.toUpperCase(),
        path,
        module,
        line,
        handlers: [handler],
        read: (reading) => {
          if (isUpgraded) reading.contract.reply({ status: '101' })
          reading.contract.isUpgraded = isUpgraded
          read(reading, named)
        },
      },
    })
  }
}

const include: Native = (call) => {
  const { args, named, tracer } = call
  const said = args[0] ?? named.get('router')
  const router = routerIn(said)
  // What is not a known router is handed to `load` with the receiving router and the prefix.
  if (!router) {
    Routers.of(tracer).load(routerOf(call), pathIn(named.get('prefix')), said)
    return unknown
  }
  // What is said here holds for this place alone.
  const around = Routers.of(tracer).make(style)
  around.tags = tagsIn(named)
  const guards = [...itemsOf(named.get('dependencies')), ...usualResponse(named)]
  // Guards and tags go on a wrapper and not on the included router itself. One router included
  // twice, with a login the second time, thus stays unchanged at its first place. The prefix is on
  // the outer entry, so the inner path is empty.
  around.add({ is: 'guards', guards }, { is: 'router', path: '', router })
  routerOf(call).add({ is: 'router', path: pathIn(named.get('prefix')), router: around })
  return unknown
}

const accounts = accountKnowledge(style)

const setStatus: Native = ({ args, tracer: { contract } }) => {
  // Assigning a status that can't be read also clears one that was set before, and the gap is
  // noted instead of keeping a stale number.
  contract.status = statusOf(args[0])
  if (!contract.status) contract.gaps.add('response-schema-unknown')
  return unknown
}

/**
 * `Depends()` without an argument holds `unknown`, so the data is always a value.
 */
const dependency: Native = ({ args, named }) =>
  outside('fastapi.dependency', { data: args[0] ?? named.get('dependency') ?? unknown })

/**
 * In `calls` and `members` a later entry replaces an earlier one with the same key, so the order
 * of the spreads counts.
 */
export const fastapi: Framework = {
  style,
  uses: /^[ \t]*(?:from|import)\s+fastapi\b/m,
  types: accounts.types,
  calls: {
    ...starletteResponses.calls,
    ...starletteRequests.calls,
    ...paginationCalls,
    ...each('fastapi.FastAPI fastapi.applications.FastAPI', make(true)),
    ...each(
      'fastapi.APIRouter fastapi.routing.APIRouter fastapi_utils.inferring_router.InferringRouter',
      make(false),
    ),
    ...methodsOf(routers, {
      ...Object.fromEntries(methods.map((name) => [name, decorator(name.toUpperCase())])),
      api_route: decorator(undefined),
      // It begins as a request like any other.
      ...each('websocket websocket_route', decorator(upgrading)),
      add_api_route: (call) => {
        const { args, named, module, line } = call
        // No method is passed, so `methods=` decides, or GET without it. The handler is the second
        // argument or `endpoint=`.
        addRoute(
          routerOf(call),
          pathIn(args[0] ?? named.get('path')),
          undefined,
          named,
          args[1] ?? named.get('endpoint') ?? unknown,
          module,
          line,
        )
        return unknown
      },
      include_router: include,
      exception_handler: marks(answersErrors),
      add_exception_handler: adds(answersErrors),
      // Takes the path first and the application second, the other way round from
      // `include_router`, and adds no tags or guards. An application that `routerIn` does not know
      // is left out.
      mount: (call) => {
        const router = routerIn(call.args[1] ?? call.named.get('app'))
        const path = pathIn(call.args[0] ?? call.named.get('path'))
        if (router) routerOf(call).add({ is: 'router', path, router })
        return unknown
      },
    }),
    ...middleware(routers, style),
    ...accounts.calls,
    ...errorHandling,
    'fastapi.decorator': decorated,
    ...methodsOf(
      ['fastapi', 'fastapi.params', 'fastapi.param_functions'],
      each('Depends Security', dependency),
    ),
    // `response.status_code = 201`, of the response that a handler is given beside its request
    ...methodsOf(['fastapi', 'fastapi.responses', 'starlette.responses'], {
      'Response.status_code=': setStatus,
    }),
    ...each('fastapi.HTTPException fastapi.exceptions.HTTPException starlette.exceptions.HTTPException', (({
      args,
      named,
    }: Call) => ({
      is: 'object',
      members: new Map([['status_code', named.get('status_code') ?? args[0] ?? unknown]]),
    })) as Native),
    ...schemeCalls,
  },
  members: {
    ...starletteRequests.members,
    ...each('fastapi.UploadFile.filename fastapi.UploadFile.content_type', () => shaped(string)),
    'fastapi.UploadFile.size': () => shaped(integer),
    // `app.router.add_api_route(…)` is said to the application.
    ...each(routers.map((one) => `${one}.router`).join(' '), (self: Value) => {
      // The same router under the name of an `APIRouter`, so whatever is added through it is added
      // to the application.
      const router = routerIn(self)
      return router && routerValue(routers[1]!, router)
    }),
  },
}
