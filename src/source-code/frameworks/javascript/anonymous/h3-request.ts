/*
 * Models the event that h3 handlers get and the helper functions that read it. The event answers
 * for `context` and `node` itself and leaves other names to the underlying request, so helpers can
 * ask the event for headers, cookies or query directly. The exported map finds a helper by its
 * bare name or with a module prefix. Helpers that refuse a request do so by throwing, and those
 * that tell nothing useful give an unknown value.
 */
import { noteSessionCookie } from '../../../libraries/script-sessions'
import { Thrown } from '../../../sign-in/anonymous/ends'
import { noToken } from '../../../sign-in/anonymous/foreign'
import {
  native,
  objectOf,
  plain,
  something,
  type Thing,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../../sign-in/anonymous/way'
import { each } from '../../../types/basics'
import { handed, missesSignIn, redirects, requestOf, returning } from './express-request'

// An anonymous request of h3, as Nuxt and Nitro pass it: one event, which functions ask for the parts of the request.

export function h3Request(way: Way, asked: Asked): Handed {
  const request = requestOf(way, asked)
  const event = objectOf(
    {
      context: objectOf({ params: something }, missesSignIn(way)),
      node: objectOf({ req: request }),
    },
    (name) => way.member(request, name),
  )
  return returning(way, handed(event))
}

type Known = (way: Way, args: readonly Thing[]) => Thing

const part =
  (name: string): Known =>
  (way, [event = unknown]) =>
    way.member(event, name)

/**
 * Takes two steps: `getCookie(event, 'cart')` reads `cookies` of the event, then `cart` of those.
 * A key that isn't readable text gives unknown, which doesn't claim that the entry is absent.
 */
const named =
  (name: string): Known =>
  (way, [event = unknown, key]) => {
    const said = textIn(key)
    return said === undefined ? unknown : way.member(way.member(event, name), said)
  }

/** `useSession(event, { name: 'shop' })` */
const session: Known = (way, [event = unknown, options]) => {
  noteSessionCookie(way.tracer, 'h3', options && textIn(way.member(options, 'name')))
  return objectOf({
    data: way.member(event, 'session'),
    ...Object.fromEntries(['update', 'clear'].map((name) => [name, native(() => unknown)])),
  })
}

/** These tell nothing of who sends the request. */
const asides =
  'getRouterParam getRouterParams getValidatedRouterParams getValidatedQuery readBody readRawBody readValidatedBody readFormData readMultipartFormData getRequestIP getRequestHost getRequestProtocol getRequestWebStream setResponseStatus setResponseHeader setResponseHeaders appendResponseHeader setHeader setHeaders appendHeader removeResponseHeader setCookie deleteCookie useRuntimeConfig useTranslation useStorage useDatabase handleCors'

/**
 * Ends in a throw whatever the look-up finds, so code after `requireUserSession(event)` runs only
 * if the program catches the error.
 */
const refuse: Known = (way) => {
  noteSessionCookie(way.tracer, 'nuxt-session')
  way.look('session', 'user')
  way.miss()
  throw new Thrown(noToken)
}

const known: Record<string, Known> = {
  getHeader: named('headers'),
  getRequestHeader: named('headers'),
  getHeaders: part('headers'),
  getRequestHeaders: part('headers'),
  getCookie: named('cookies'),
  parseCookies: part('cookies'),
  getQuery: part('query'),
  getMethod: part('method'),
  getRequestPath: part('path'),
  // Both `pathname` and `href` give the request's `originalUrl`; other parts, such as
  // `searchParams`, stay unknown.
  getRequestURL: (way, [event = unknown]) =>
    objectOf({}, (name) => (/^(?:pathname|href)$/.test(name) ? way.member(event, 'originalUrl') : unknown)),
  // Only makes the error and leaves throwing to the caller. `createError('Sold out')` gives that
  // message with status 500, while an object is handed back as it is, with its own status.
  createError: (_, [error = unknown]) =>
    error.is === 'object' ? error : objectOf({ message: error, statusCode: plain(500) }),
  // Skips the event and throws the second argument, so nothing after the call runs.
  sendError: (_, [, error = unknown]) => {
    throw new Thrown(error)
  },
  // Passes on the target alone: the 302 in `sendRedirect(event, '/login', 302)` is dropped.
  sendRedirect: (way, [, to = unknown]) => way.call(redirects(way), [to]),
  ...each(asides, () => unknown),
  useSession: session,
  getSession: session,
  // `nuxt-auth-utils`
  getUserSession: (way) => {
    // Unlike `requireUserSession`, this returns an object, so the handler goes on and decides for
    // itself.
    noteSessionCookie(way.tracer, 'nuxt-session')
    return objectOf({}, missesSignIn(way))
  },
  requireUserSession: refuse,
  serverSupabaseUser: (way) => way.look('session', 'user'),
}

/** All of these are at hand without an import, too. */
export const h3Calls: ReadonlyMap<string, Known> = new Map(
  Object.entries(known).flatMap(([name, does]) =>
    [name, `h3.${name}`, `#imports.${name}`, `#supabase/server.${name}`, `@intlify/h3.${name}`].map(
      (path): [string, Known] => [path, does],
    ),
  ),
)
