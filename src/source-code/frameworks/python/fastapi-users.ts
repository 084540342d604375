/*
 * Describes the routes, sign-ins and user models that come with `fastapi_users`, whose handlers
 * are not code of the program. `AuthenticationBackend` calls become values holding a `SignIn`,
 * `FastAPIUsers` gathers these into a list, and its `get_…_router` methods turn the rows of a
 * fixed table into routes of a new router. Each route is written into its contract only when its
 * `read` is called, with the arguments of the router call as models and the `FastAPIUsers` value
 * for its guard. `accountKnowledge` offers all this as calls, beside the schemas of the base user
 * classes.
 */
import type { JsonObject } from '../../../base/record'
import type { SignIn } from '../../program/contract'
import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { isTrue, itemsOf, oneOf, outside, type Typed, unknown, type Value } from '../../program/values'
import { signInBy, signInWithCookie, strongest } from '../../sign-in/sign-ins'
import { boolean, each, format, integer, string } from '../../types/basics'
import { withGiven } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import type { braces } from '../path-styles'
import { type Reading, Routers, routerValue } from '../routes'
import { noteGuards } from './fastapi-guards'
import { schemeValue } from './fastapi-schemes'

// A package for accounts, `fastapi_users`, brings routers of its own. The program hands over the models of its users.

const people = 'fastapi_users.FastAPIUsers()'
const signedIn = 'fastapi_users.current_user()'
/**
 * Backends are made under this path and `wayOf` knows them by it, so both sides must use the same
 * constant.
 */
const backend = 'fastapi_users.backend'

/** How users sign in: `AuthenticationBackend(transport=BearerTransport(…))` */
type Way = SignIn | undefined
const transports: Record<string, SignIn> = {
  BearerTransport: signInBy('bearerAuth'),
  CookieTransport: signInWithCookie('fastapiusersauth'),
}
/**
 * Gives undefined for anything but a backend, so callers can run it over mixed arguments and keep
 * what is found.
 */
const wayOf = (value: Value | undefined): Way => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === backend ? (one.data as Way) : undefined
}

/** Data of the package's own, or the place of the model that a router was made with. */
type Data = JsonObject | 0 | 1

interface Route {
  /** `POST /login` */
  at: string
  /** Only signed-in users get an answer. */
  isClosed?: boolean
  query?: Record<string, JsonObject>
  /**
   * A number is an index into the arguments of the router call: with `get_users_router(UserRead,
   * UserUpdate)`, 0 is `UserRead` and 1 is `UserUpdate`.
   */
  body?: Data
  /** What it answers, and with which statuses it refuses. */
  status: string
  gives?: Data
  /**
   * Statuses parted by single spaces, such as '401 403'. `read` makes one reply of each.
   */
  refuses?: string
}

/**
 * Makes every property required; a body with optional parts needs its own object.
 */
const fields = (properties: JsonObject): JsonObject => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
})
const email = format('email')
const token = { token: string }
/**
 * `read` compares a body with this very object to choose the form encoding, so a copy with equal
 * fields would be described as JSON.
 */
const credentials = fields({ username: string, password: string })
const nothing: JsonObject = { type: 'null' }
const scopes = { scopes: { type: 'array', items: string } }
const address = fields({ authorization_url: string })
const returned = { code: string, state: string, error: string }

/** A cookie comes with an empty answer. */
const signingIn = (way: Way) =>
  way?.name === 'cookieAuth'
    ? { status: '204' }
    : { status: '200', gives: fields({ access_token: string, token_type: string }) }

/**
 * Must be spread first in a row, so that what follows replaces its parts: `GET /me` ends with
 * refusals '401', while `GET /{id}` keeps '401 403 404'.
 */
const ofUser = { isClosed: true, status: '200', gives: 0, refuses: '401 403 404' } as const

/** The routes of its routers, by the names of what makes them. */
const routers: Record<string, (way: Way) => Route[]> = {
  // The status of the login comes from `signingIn`: 204 without a body for a cookie, otherwise 200
  // with a token.
  get_auth_router: (way) => [
    { at: 'POST /login', body: credentials, refuses: '400', ...signingIn(way) },
    { at: 'POST /logout', isClosed: true, status: '204', refuses: '401' },
  ],
  get_register_router: () => [{ at: 'POST /register', body: 1, status: '201', gives: 0, refuses: '400' }],
  get_reset_password_router: () => [
    { at: 'POST /forgot-password', body: fields({ email }), status: '202', gives: nothing },
    {
      at: 'POST /reset-password',
      body: fields({ ...token, password: string }),
      status: '200',
      gives: nothing,
      refuses: '400',
    },
  ],
  get_verify_router: () => [
    { at: 'POST /request-verify-token', body: fields({ email }), status: '202', gives: nothing },
    { at: 'POST /verify', body: fields(token), status: '200', gives: 0, refuses: '400' },
  ],
  get_users_router: () => [
    { ...ofUser, at: 'GET /me', refuses: '401' },
    { ...ofUser, at: 'PATCH /me', body: 1, refuses: '400 401' },
    { ...ofUser, at: 'GET /{id}' },
    { ...ofUser, at: 'PATCH /{id}', body: 1 },
    { at: 'DELETE /{id}', isClosed: true, status: '204', refuses: '401 403 404' },
  ],
  get_oauth_router: (way) => [
    { at: 'GET /authorize', query: scopes, status: '200', gives: address },
    { at: 'GET /callback', query: returned, refuses: '400', ...signingIn(way) },
  ],
  get_oauth_associate_router: () => [
    { at: 'GET /authorize', isClosed: true, query: scopes, status: '200', gives: address, refuses: '401' },
    { ...ofUser, at: 'GET /callback', query: returned, refuses: '400 401' },
  ],
}

/** How the users of a program may sign in: all of its backends are tried. */
const waysOf = (users: Value | undefined): readonly SignIn[] =>
  users?.is === 'outside' ? ((users.data as readonly SignIn[] | undefined) ?? []) : []

/**
 * The strongest way becomes the main one and the rest are kept as alternatives, so a program with
 * a bearer and a cookie backend shows both.
 */
function userScheme(users: Value | undefined, isOptional = false): Value {
  const ways = waysOf(users)
  const by = strongest(ways)
  return schemeValue(
    signedIn,
    by,
    isOptional,
    ways.filter((one) => one !== by),
  )
}

function read(reading: Reading, route: Route, models: readonly Value[], users: Value | undefined): void {
  const { contract, tracer } = reading
  // Rows hold either a finished schema or the place of a model. Models are looked up here, as they
  // differ from one router call to the next.
  const schemaOf = (data: Data) => (typeof data === 'number' ? schemasOf(tracer).ofValue(models[data]) : data)
  noteGuards(reading, route.isClosed ? [userScheme(users)] : [], unknown)
  contract.isFollowed = true
  const { body, query = {}, status, gives, refuses = '' } = route
  // `{id}` is the only variable in the paths of the table. It is described as text whatever type
  // the key has.
  if (route.at.includes('{id}')) contract.path.get('id').schema = string
  for (const [name, schema] of Object.entries(query)) contract.query.get(name).schema = schema
  // Compared with undefined because 0 is a real value here, the first model; a test for truth
  // would lose it. The same holds for `gives` below.
  if (body !== undefined) {
    const mediaType = body === credentials ? 'application/x-www-form-urlencoded' : 'application/json'
    contract.bodyAs(mediaType).schema = schemaOf(body)
  }
  // Without `gives` the reply has a status alone, as for a logout. That differs from `nothing`,
  // which says that the body is a JSON null.
  contract.reply({ status, ...(gives !== undefined && { schema: schemaOf(gives) }) })
  // Splitting an empty text gives one empty text; the filter drops it, or a row without refusals
  // would get a reply with no status.
  for (const one of refuses.split(' ').filter(Boolean)) contract.replies.push({ status: one })
}

/** `app.include_router(fastapi_users.get_auth_router(backend), prefix='/auth/jwt')` */
const routerCalls = (style: ReturnType<typeof braces>): Record<string, Native> =>
  Object.fromEntries(
    Object.entries(routers).map(([name, routes]) => [
      name,
      ({ tracer, self, module, line, args }) => {
        const router = Routers.of(tracer).make(style)
        // A backend may stand at any place among the arguments, as in `get_oauth_router(client,
        // backend, secret)`. Without one, the strongest way of the `FastAPIUsers` value is taken.
        const way = args.map(wayOf).find(Boolean) ?? strongest(waysOf(self))
        for (const route of routes(way)) {
          // 'POST /login' splits into 'POST' and '/login'. Paths are relative, so the prefix comes
          // from where the router is included.
          const [method = '', path = ''] = route.at.split(' ')
          router.add({
            is: 'route',
            route: {
              ...{ method, path, module, line, handlers: [unknown] },
              // The arguments go along as the models that 0 and 1 point into, so their order must
              // stay as in the call.
              read: (reading) => read(reading, route, args, self),
            },
          })
        }
        return routerValue('fastapi.APIRouter', router)
      },
    ]),
  )

const switches = { is_active: boolean, is_superuser: boolean, is_verified: boolean }

/** `class UserRead(schemas.BaseUser[UUID])` */
const userWith =
  (own: JsonObject, isWhole = true) =>
  (tracer: Tracing, [key]: readonly Typed[]): JsonObject => {
    // Comes after `own` when they are merged, so the type in `BaseUser[UUID]` replaces the integer
    // `id`. The models for creating and updating have no `id` and ignore the key.
    const needed = { ...('id' in own && { id: key ? schemasOf(tracer).ofType(key) : integer }), email }
    const all = { ...own, ...needed }
    // With `isWhole` false nothing is listed as required, so an update may send any part of the
    // user.
    return {
      type: 'object',
      properties: { ...all, ...switches },
      ...(isWhole && { required: Object.keys({ ...all, ...switches }), ...withGiven(Object.keys(switches)) }),
    }
  }

export const accountKnowledge = (
  style: ReturnType<typeof braces>,
): Required<Pick<Knowledge, 'calls' | 'types'>> => ({
  types: {
    'fastapi_users.schemas.BaseUser': userWith({ id: integer }),
    'fastapi_users.schemas.BaseUserCreate': userWith({ password: string }),
    'fastapi_users.schemas.BaseUserUpdate': userWith({ password: string }, false),
  },
  calls: {
    ...methodsOf([people], routerCalls(style)),
    // `FastAPIUsers[User, UUID]` says only what it is about.
    'fastapi_users.FastAPIUsers[]': ({ self }) => self,
    // Also of a class of the program that builds on that.
    ...each('fastapi_users.FastAPIUsers fastapi_users.FastAPIUsers.new', (({ args, named }) => {
      // Backends whose way is not known are left out, and the others keep their order.
      const ways = itemsOf(named.get('auth_backends') ?? args[1]).flatMap((one) => wayOf(one) ?? [])
      return outside(people, { data: ways })
    }) as Native),
    ...each(
      'fastapi_users.authentication.AuthenticationBackend fastapi_users.authentication.backend.AuthenticationBackend',
      (({ args, named }) => {
        const way = oneOf(named.get('transport') ?? args[1])
        // The last word of the path picks the way, with or without brackets after it: a path
        // ending in `.CookieTransport()` gives 'CookieTransport'. Another transport finds no
        // entry, and the backend is then made without a way.
        const name = way.is === 'outside' ? /(\w+)(?:\(\))?$/.exec(way.path)?.[1] : undefined
        return outside(backend, { data: transports[name ?? ''] })
      }) as Native,
    ),
    // A guard is optional only where `optional` is known to be true; otherwise the user must be
    // signed in.
    [`${people}.current_user`]: ({ self, named }) => userScheme(self, isTrue(named.get('optional'))),
  },
})
