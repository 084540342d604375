/*
 * Finds the routes of a Next.js program and says how their handlers are followed. `read` works out
 * an address from the folders of a module and adds a router for each handler, together with the
 * middleware that stands before it. Each route carries the function that follows its handler,
 * which is given outside values for the request and what comes with it. The tables `calls` and
 * `members` say what those values yield, and use whatever contract `tracer.contract` holds at that
 * moment. Chains of next-connect gather their handlers in one shared `Connected` object, from
 * which `read` takes them.
 */
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  isFalse,
  isPath,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { personAsked } from '../../sign-in/anonymous-requests'
import { each, string } from '../../types/basics'
import { answerWith } from '../answered-value'
import type { Framework } from '../framework'
import { handlersIn, sourceOf } from '../handler-code'
import type { PathStyle } from '../path-styles'
import { type Reading, Router, Routers } from '../routes'
import { nextPageRequest, nextRequest } from './anonymous/web-request'
import { followScript } from './anonymous/who-may-call'
import { express } from './express'
import { tellMembers } from './express-types'
import { responseCalls } from './fetch-responses'
import { middlewareBefore, noteRefusals } from './nextjs-middleware'
import { basePathOf, rootOf } from './nextjs-settings'
import { openInside, opensProcedures, procedureCalls } from './procedures'
import { readStream } from './read-stream'

/**
 * Captures the bare name in `[id]`, `[...slug]` and `[[...slug]]`. It is global and shared:
 * `replace` and `matchAll` leave no position behind in it, but `test` or `exec` would.
 */
const variables = /\[{1,2}(?:\.\.\.)?([\w-]+)\]{1,2}/g

/** Folders are the path: `[id]` is a variable, `(group)` and `@slot` are not part of it. */
const style: PathStyle = {
  // `(shop)/cart/[id]/` keeps the parts `cart` and `[id]`, so it becomes `/cart/{id}` with `id` as
  // a string. The filter also drops the empty part after the last slash, which paths from `app/`
  // bring along.
  forms: (path) => {
    const parts = path.split('/').filter((part) => part && !/^(?:\(.*\)|@.*)$/.test(part))
    // Only the last part can be an optional rest. `docs/[[...slug]]` answers with and without it,
    // hence two forms: `/docs` and `/docs/{slug}`.
    const optional = /^\[\[\.\.\.(\w+)\]\]$/.exec(parts.at(-1) ?? '')
    const write = (all: string[]) => ({
      path: `/${all.map((part) => part.replace(variables, '{$1}')).join('/')}`,
      types: Object.fromEntries([...all.join('/').matchAll(variables)].map(([, name]) => [name!, string])),
    })
    return optional ? [write(parts.slice(0, -1)), write(parts)] : [write(parts)]
  },
}

/**
 * These are the names of exports in `app/`, the function names that `methodOf` accepts and, in
 * lower case, the calls of next-connect.
 */
const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']

function read(tracer: Tracing, module: Module): void {
  if (opensProcedures(tracer, module)) return
  const root = rootOf(tracer, module.path)
  const below = module.path.slice(root.length)
  // Nobody reaches what stands below `_lib`.
  const [, app] = /^app\/(?!_|.*\/_)(.*)route\.[jt]sx?$/.exec(below) ?? []
  // `pages/api/users/index.ts` gives `api/users`, and `pages/api/index.ts` gives `api`. The lazy
  // group leaves a closing `/index` to the part that is not captured.
  const [, page] = /^pages\/(api(?:\/.*?)?)(?:\/index)?\.[jt]sx?$/.exec(below) ?? []
  // The last handler is the one that answers, and those ahead of it come from next-connect. The
  // path stays in the form of folders, brackets included: `style` and `readPage` both look for
  // them.
  const add = (method: string, path: string, handlers: Value[], follow: (reading: Reading) => void) => {
    const handler = handlers.at(-1)
    if (!handler || isOfApp(handler)) return
    const line = handler.is === 'function' ? handler.code.line : 1
    // Every handler gets a router of its own, because the prefix and the guards hold for this
    // address alone.
    const router = Routers.of(tracer).make(style, true)
    router.prefix = basePathOf(tracer, module)
    // The matcher of the middleware is compared with the path without the base path, which is only
    // in the prefix.
    router.add(
      { is: 'guards', guards: middlewareBefore(tracer, root, `/${path}`) },
      { is: 'route', route: { method, path: `/${path}`, module, line, handlers, read: follow } },
    )
  }
  // An empty string is a route, too: `app/route.ts` answers at the root. A plain test for truth
  // would lose it.
  if (app !== undefined) {
    const all = methods.map((method) => [method, tracer.names.exported(module, method, 'value')] as const)
    // Only the first handler that is exported is opened, with a request. The question whether the
    // module opens procedures is then asked again, before any route is added.
    openInside({ tracer, module }, all.flatMap(([, one]) => one ?? []).slice(0, 1), [outside('next.Request')])
    if (opensProcedures(tracer, module)) return
    for (const [method, handler] of all) {
      if (handler) add(method, app, [handler], readHandler)
    }
  } else if (page !== undefined) {
    const handler = tracer.names.exported(module, 'default', 'value')
    const connected = connectedIn(handler)
    // Addresses given in the chain win over that of the file. Only when the chain has collected
    // nothing does the default export count as a handler itself.
    for (const { method, path, handlers } of connected) add(method, path ?? page, handlers, readPage)
    if (handler && connected.length === 0) add(methodOf(tracer, module, handler), page, [handler], readPage)
  }
}

/** `export default async function POST(req, res)`, and what reads a body by itself, whatever the method. */
function methodOf(tracer: Tracing, module: Module, handler: Value): string {
  const one = oneOf(handler)
  // This comes before the look at the name: a function called `POST` that reads `req.method` still
  // tells methods apart, and stays `*`.
  if (one.is !== 'function' || /\.method\b/.test(sourceOf(tracer, one))) return '*'
  if (methods.includes(one.code.name)) return one.code.name
  const settings = membersOf(tracer.names.exported(module, 'config', 'value')).get('api')
  // Without a method in code or name, `bodyParser: false` in the exported `config` decides for
  // `POST`. Anything else remains `*`.
  return isFalse(membersOf(settings).get('bodyParser')) ? 'POST' : '*'
}

/**
 * The order matters: following the handler fills the query, its type is then told while it is
 * still there, and only after that do the variables of the path move out.
 */
const readPage = (reading: Reading) => {
  const { contract, route } = reading
  const { query } = contract
  const given = ['next.NextApiRequest', 'express.Response', 'express.NextFunction']
  followScript(reading, () => given.map((name) => outside(name)), nextPageRequest)
  noteRefusals(reading)
  // `req.query as { team: string }`: some of it is in the path.
  tellMembers(reading, query, query.typed)
  // The type may still name variables of the path, so it goes once its members are told.
  query.typed = undefined
  // The variables of the path were read from the query.
  for (const [, name = ''] of route.path.matchAll(variables)) {
    // For `/api/teams/[id]`, what was read as `query.id` becomes `id` of the path. It has to be
    // taken before it is deleted, and a variable that the handler did not read adds nothing.
    const input = query.members.get(name)
    if (input) contract.path.members.set(name, input)
    query.members.delete(name)
  }
  // Settings of next-auth look at the path of its own file: `[...nextauth].ts`.
  query.members.delete('nextauth')
}

/** `export const GET = handle(app)`: another framework's app answers there, and says what. */
export function isOfApp(handler: Value): boolean {
  // Looks at the value, at what it was called on and at its arguments, one level deep.
  // `handle(app)` is found by its argument.
  const one = oneOf(handler)
  if (one.is !== 'outside') return false
  return [one, one.self, ...(one.args ?? [])].some(
    (part) => part?.is === 'outside' && part.data instanceof Router,
  )
}

/** What answers each method, and what stands before the next ones. */
interface Connected {
  /**
   * What `use` has gathered so far. It grows along the chain, and each answer takes a copy.
   */
  before: Value[]
  answers: { method: string; path?: string; handlers: Value[] }[]
}

/** `createRouter().use(guard).get(list).post(create)` collects them, and may stand in what others make of it. */
function collectedIn(value: Value | undefined, depth = 0): Connected | undefined {
  // Finds the object itself, not a copy, so that calls on a wrapped router still add to the same
  // lists. The limit on depth ends any search through values that lead to each other.
  const one = oneOf(value)
  if (one.is === 'outside' && one.path === connect) return one.data as Connected
  if (depth > 3) return undefined
  // `withSession = (handler) => async (req, res) => handler(req, res)`
  const isMade = one.is === 'function' && one.scope !== one.scope.module.scope
  // A function made inside another may hold the router in the names around it. One that stands
  // directly in the module is not searched, or every name of the module would count as its own.
  const inner = isMade ? [...one.scope.names.values()] : one.is === 'outside' && !one.data ? one.args : []
  return inner?.map((part) => collectedIn(part, depth + 1)).find(Boolean)
}
const connectedIn = (value: Value | undefined): Connected['answers'] => collectedIn(value)?.answers ?? []
const connect = 'next.Connect'
const connected =
  (method: string): Native =>
  ({ self, args }) => {
    // With `use(a).get(list).use(b).post(create)`, GET is preceded by `a` alone and POST by `a`
    // and `b`, since the list is spread at the time of the call.
    const known = collectedIn(self)
    const own = handlersIn(args.filter((one) => !isPath(one)))
    // `/api/cars/:id` becomes `api/cars/[id]`, the form that `style` reads; `add` puts the slash
    // back in front.
    const path = args.filter(isPath).map(asFolders)[0]
    if (known && own.length > 0)
      known.answers.push({ method, handlers: [...known.before, ...own], ...(path !== undefined && { path }) })
    // The same value goes back, so the next call in the chain finds the same lists.
    return self
  }
/** A file for all addresses, `[[...all]].js`, may tell them apart: `router.get('/api/cars/:id', show)` */
const asFolders = (path: Value): string =>
  pathIn(path)
    .replace(/^\//, '')
    .replace(/:(\w+)/g, '[$1]')
    .replace(/\*$/, '[...rest]')
/**
 * Adds nothing to answers that are already there: it stands only before those that follow in the
 * chain.
 */
const standBefore: Native = ({ self, args }) => {
  collectedIn(self)?.before.push(...handlersIn(args.filter((one) => !isPath(one))))
  return self
}

/**
 * The variables of the path come in the second argument here, so nothing has to be moved out of
 * the query as in `readPage`.
 */
const readHandler = (reading: Reading) => {
  const context: Value = {
    is: 'object',
    members: new Map([['params', { is: 'input', input: reading.contract.path }]]),
  }
  followScript(reading, () => [outside('next.Request'), context], nextRequest, answerWith(reading.contract))
  noteRefusals(reading)
}

/**
 * The contract is looked up when the call is followed, not when the table is built. One native can
 * therefore serve all routes.
 */
const body =
  (mediaType: string): Native =>
  ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs(mediaType) })

export const nextjs: Framework = {
  style,
  // Whatever they say: `export default withAuth({ GET: … })` need not name it.
  isMarked: true,
  places: /(?:^|\/)(?:pages\/api\/.*|app\/(?:.*\/)?route)\.[jt]sx?$/,
  read,
  calls: {
    ...procedureCalls(style, '[$1]'),
    ...each('next-connect next-connect.createRouter next-connect.createEdgeRouter', () =>
      outside(connect, { data: { before: [], answers: [] } satisfies Connected }),
    ),
    ...methodsOf([connect], {
      ...Object.fromEntries(methods.map((method) => [method.toLowerCase(), connected(method)])),
      use: standBefore,
      // Hands back the router itself, so that `export default router.handler()` still leads
      // `collectedIn` to its answers.
      handler: ({ self }) => self,
    }),
    ...responseCalls,
    ...methodsOf(['next.Request', 'Request', 'next/server.NextRequest'], {
      json: body('application/json'),
      formData: body('multipart/form-data'),
      text: body('text/plain'),
    }),
    ...each('next/headers.headers', (({ tracer }) => ({
      is: 'input',
      input: tracer.contract.header,
    })) as Native),
    'next/headers.cookies': () => outside('next.cookies'),
    ...Object.fromEntries(
      Object.entries({
        notFound: '404',
        redirect: '307',
        permanentRedirect: '308',
        unauthorized: '401',
        forbidden: '403',
      }).map(([name, status]): [string, Native] => [
        `next/navigation.${name}`,
        ({ tracer }) => {
          tracer.contract.reply({ status })
          return unknown
        },
      ]),
    ),
    // What a package answers to all addresses below one is out of sight.
    ...each(
      ['GET', 'POST'].map((method) => `better-auth/next-js.toNextJsHandler().${method}`).join(' '),
      ({ tracer }: Call) => {
        tracer.contract.gaps.add('response-unknown')
        return unknown
      },
    ),
    // A cookie comes with its name: `cookies().get('session')?.value`
    'next.cookies.get': ({ tracer, args }) => {
      // Without a name that can be read as plain text there is no cookie to note, and the result
      // is unknown.
      const name = plainTextOf(args[0])
      return name ? object([['value', { is: 'input', input: tracer.contract.cookie.get(name) }]]) : unknown
    },
    // `new URL(request.url)` is the way to the query.
    URL: ({ args }) => (args[0]?.is === 'outside' && args[0].path === 'next.url' ? args[0] : unknown),
    'next.NextApiRequest.on': readStream,
    ...Object.fromEntries(
      Object.entries(express.calls ?? {}).filter(([name]) =>
        /^express\.(?:Response\.|NextFunction$)/.test(name),
      ),
    ),
  },
  members: {
    ...methodsOf(['next.Request', 'Request', 'next/server.NextRequest'], {
      ...each('url nextUrl', () => outside('next.url')),
      // Auth.js puts it there.
      auth: (_: Value, tracer: Call['tracer']) => personAsked(tracer),
      // For a GET, or for a method left open as `*`, the stream is not noted as a body.
      body: (_: Value, { contract }: Call['tracer']) =>
        /^(?:POST|PUT|PATCH)$/.test(contract.method)
          ? { is: 'input' as const, input: contract.bodyAsStream() }
          : unknown,
      headers: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.header }),
      cookies: () => outside('next.cookies'),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
    }),
    'next.url.searchParams': (_, { contract }) => ({ is: 'input', input: contract.query }),
    ...methodsOf(['next.NextApiRequest'], {
      body: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.bodyAs('application/json'),
      }),
      // Next.js puts the variables of the path in here as well; `readPage` sorts them out
      // afterwards.
      query: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.query }),
      headers: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.header }),
      // This is a plain object of cookies, unlike the store with `get` that requests in `app/`
      // have.
      cookies: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.cookie }),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
      params: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.path }),
    }),
  },
}
