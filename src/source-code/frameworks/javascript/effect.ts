/*
 * Reads APIs that are declared as values and adds their endpoints as routes once they are served.
 * An API, a group and a single endpoint share one form, an outside value whose `data` lists the
 * endpoints so far, and each call on it builds a new list. What is said of an endpoint is only
 * recorded in `said`, by name and arguments. `serve` moves the list into a router, and `read`
 * turns the records into the contract when a route is read.
 */
import { schemaIn } from '../../libraries/written-schemas'
import { type Call, methodsOf, type Native } from '../../program/natives'
import { checked } from '../../program/shape'
import { membersOf, oneOf, outside, pathIn, plainTextOf, text, type Value } from '../../program/values'
import { signInBy, signInWithCookie, signInWithHeader } from '../../sign-in/sign-ins'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { colons } from '../path-styles'
import { joinPaths, type Reading, Router, Routers, routerValue } from '../routes'
import { statusOf } from '../status'

// An API is a value that says all of its operations; handlers are found by their names. Whatever is done to it gives
// another one, so that a group may stand below several addresses.

interface Endpoint extends Pick<Call, 'module' | 'line'> {
  method: string
  /**
   * Starts as what the endpoint call gives, or empty until the template call; each `prefix` is
   * then put before it.
   */
  path: string
  /** What is said of it, in the words of the framework: `setPayload(NewUser)`. */
  said: readonly { name: string; args: readonly Value[] }[]
}

const style = colons()
/** An API, a group of one, and a single endpoint are nothing but what they answer. */
const api = 'effect.api'
/**
 * Stands for a layer. Only one that serves an API carries a `Router` in its `data`; the layers of
 * documentation pages have none.
 */
const served = 'effect.served'

const apiOf = (endpoints: readonly Endpoint[]) => outside(api, { data: endpoints })

/** `class Users extends HttpApiGroup.make('users').add(…) {}` is what it builds on. */
function built(value: Value | undefined, { tracer }: Pick<Call, 'tracer'>): Value {
  // A class is replaced by what its first base evaluates to, in the scope of the module that
  // declares it; other values come back as they are.
  const one = oneOf(value)
  const base = one.is === 'type' ? one.code.bases[0] : undefined
  return one.is === 'type' && base?.is === 'of-value'
    ? oneOf(tracer.evaluate(base.value, one.module.scope))
    : one
}

/**
 * A value that isn't an API counts as having no endpoints, so adding something unreadable adds
 * nothing. The cast relies on `apiOf` being what fills `data` under this path.
 */
function endpointsOf(value: Value | undefined, call: Pick<Call, 'tracer'>): readonly Endpoint[] {
  const one = built(value, call)
  return one.is === 'outside' && one.path === api ? (one.data as readonly Endpoint[]) : []
}

/**
 * Each change gives copies, so a group that was changed for one API keeps its old endpoints for
 * another.
 */
const changed =
  (change: (endpoint: Endpoint, call: Call) => Endpoint): Native =>
  (call) =>
    apiOf(endpointsOf(call.self, call).map((one) => change(one, call)))

/**
 * Only the endpoints present at the time are moved: after `.add(a).prefix('/v1').add(b)`, `a` at
 * `/users` is at `/v1/users` and `b` stays where it was.
 */
const prefixed = changed((one, { args }) => ({ ...one, path: joinPaths(pathIn(args[0]), one.path) }))

/**
 * On a group or an API this is said of each endpoint it holds so far, but not of those added
 * later.
 */
const said = (name: string) => changed((one, { args }) => ({ ...one, said: [...one.said, { name, args }] }))

/** `get('list', '/users')`, and ``get('list')`/users/${id}` ``, whose address comes with the next call. */
const endpoint =
  (method: string): Native =>
  ({ args: [, path, options], module, line }) => {
    // Newer versions say all at once.
    const about = [...membersOf(options)].map(([name, value]) => ({ name, args: [value] }))
    // Options are recorded in the same form as setters, so `{ payload: NewUser }` and
    // `.setPayload(NewUser)` are read by the same branch of `read`.
    return apiOf([{ method, path: path ? pathIn(path) : '', module, line, said: about }])
  }

/**
 * The keys are what `read` leaves of a name, without `set` and in lower case: `setUrlParams` is
 * looked up as `urlparams`. A key with a capital letter would never match.
 */
const inputs = {
  path: 'path',
  params: 'path',
  urlparams: 'query',
  query: 'query',
  headers: 'header',
} as const

/** `HttpApiMiddleware.Tag()('Auth', { security: { bearer: HttpApiSecurity.bearer } })` */
function noteGuard(guard: Value | undefined, reading: Reading): void {
  // The guard may be a class built on the tag, so its base is evaluated first; the options are the
  // second argument of the call that made it.
  const made = built(guard, reading)
  const about = made.is === 'outside' ? membersOf(made.args?.[1]) : new Map<string, Value>()
  for (const scheme of membersOf(about.get('security')).values()) {
    const one = oneOf(scheme)
    const path = one.is === 'outside' ? one.path : ''
    if (/\.bearer$/.test(path)) reading.contract.signedInBy(signInBy('bearerAuth'))
    else if (/\.basic$/.test(path)) reading.contract.signedInBy(signInBy('basicAuth'))
    else if (one.is === 'outside' && /\.apiKey\b/.test(path)) {
      // `{ key: 'session', in: 'cookie' }` becomes a cookie named `session`. Any other `in` means
      // a header, and without a readable key that is `Authorization`.
      const key = membersOf(one.args?.[0])
      const name = plainTextOf(key.get('key')) ?? 'Authorization'
      const isCookie = plainTextOf(key.get('in')) === 'cookie'
      reading.contract.signedInBy(isCookie ? signInWithCookie(name) : signInWithHeader(name))
    }
  }
}

const read =
  ({ said }: Endpoint) =>
  (reading: Reading) => {
    const { contract } = reading
    // Set without following anything, because the routes are made with no handlers; the
    // declaration alone fills the contract.
    contract.isFollowed = true
    for (const { name, args } of said) {
      // `setPayload` becomes `payload` and `addSuccess` becomes `success`, while option names such
      // as `payload` already have that form.
      const about = name.replace(/^(?:set|add)/, '').toLowerCase()
      const schema = schemaIn(args[0])
      // `addSuccess(User, { status: 201 })` gives 201. Without a status a success counts as 200,
      // but an error is left out, as there is no status to list it under.
      const status = statusOf(membersOf(args[1]).get('status'))
      if (about === 'middleware') noteGuard(args[0], reading)
      else if (about === 'payload') contract.bodyAs('application/json').schema = schema
      else if (about in inputs && schema)
        checked({ is: 'input', input: contract[inputs[about as keyof typeof inputs]] }, schema)
      else if (about === 'success')
        contract.replies.push({
          status: status ?? '200',
          mediaType: 'application/json',
          schema: schema ?? {},
        })
      else if (about === 'error' && status) contract.replies.push({ status })
    }
    // Its handler may ask for more than it promises.
    if (contract.security.size === 0) contract.gaps.add('auth-unknown')
  }

/** `HttpApiBuilder.api(Api)` is served, wherever it is put. */
const serve: Native = (call) => {
  const router = Routers.of(call.tracer).make(style, true)
  for (const one of endpointsOf(call.args[0], call)) {
    const { method, path, module, line } = one
    // `read(one)` holds on to this endpoint's own records, so each route reads only what was said
    // of it.
    router.add({ is: 'route', route: { method, path, module, line, handlers: [], read: read(one) } })
  }
  return routerValue(served, router)
}

/**
 * Asks for a router in `data`, not for the path alone, so that `layered` passes over documentation
 * layers and goes on to one with routes.
 */
const isServed = (value: Value | undefined): boolean => {
  const one = oneOf(value)
  return one.is === 'outside' && one.data instanceof Router
}

/** Layers are put around each other: what comes out serves what any of them does. */
const layered: Native = ({ self, args }) => [self, ...args].find(isServed) ?? outside(served)

const packages = ['@effect/platform', 'effect/unstable/httpapi']
/**
 * Keys are the functions of the endpoint module, values the HTTP methods; `del` and `delete` both
 * mean `DELETE`.
 */
const methods = {
  get: 'GET',
  post: 'POST',
  put: 'PUT',
  patch: 'PATCH',
  del: 'DELETE',
  delete: 'DELETE',
  head: 'HEAD',
  options: 'OPTIONS',
}
/** `import { HttpApi } from …` and `import * as HttpApi from …/HttpApi`. */
const of = (kind: string) => packages.flatMap((one) => [`${one}.${kind}`, `${one}/${kind}`])

export const effect: Framework = {
  style,
  uses: /\bHttpApi(?:Builder|Endpoint)\b/,
  calls: {
    ...methodsOf([...of('HttpApi'), ...of('HttpApiGroup')], { make: () => apiOf([]) }),
    ...methodsOf(of('HttpApiEndpoint'), {
      ...Object.fromEntries(Object.entries(methods).map(([name, method]) => [name, endpoint(method)])),
      // The method is kept in `data` until the next call, so `make('PATCH')('edit', '/users')`
      // ends up in the same `endpoint` as `patch('edit', '/users')`. An unreadable method counts
      // as `GET`.
      make: ({ args }) => outside('effect.method', { data: plainTextOf(args[0]) }),
    }),
    'effect.method': (call) => endpoint(String(call.data ?? 'GET'))(call),
    ...methodsOf(of('HttpApiSchema'), { param: ({ args }) => text(`:${plainTextOf(args[0]) ?? 'id'}`) }),
    // Runs when an endpoint is itself called, with the template that holds its address. The path
    // is replaced, not joined, as it was empty until then; `param` has already turned a parameter
    // into text like `:id`.
    [api]: (call) => {
      const known = call.data as readonly Endpoint[]
      return apiOf(known.map((one) => ({ ...one, path: pathIn(call.args[0]) })))
    },
    ...methodsOf([api], {
      ...each('add addHttpApi', ((call) =>
        apiOf([call.self, ...call.args].flatMap((one) => endpointsOf(one, call)))) as Native),
      prefix: prefixed,
      ...Object.fromEntries(
        'setPath setUrlParams setHeaders setPayload addSuccess addError middleware'
          .split(' ')
          .map((name) => [name, said(name)]),
      ),
      ...each(
        'annotate annotateContext annotateMerge annotateEndpoints annotateEndpointsContext',
        ({ self }: Call) => self,
      ),
      middlewareEndpoints: said('middleware'),
    }),
    ...methodsOf(of('HttpApiBuilder'), { api: serve, layer: serve, toWebHandler: ({ args }) => args[0] }),
    ...methodsOf([...of('HttpApiScalar'), ...of('HttpApiSwagger')], { layer: () => outside(served) }),
    [`${served}.pipe`]: layered,
    ...methodsOf(['effect.Layer', 'effect/Layer'], {
      ...each('provide provideMerge merge mergeAll', layered),
    }),
  },
}
