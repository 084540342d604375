/*
 * Builds the requests and contexts that code written for the Fetch API, Next.js or Hono expects,
 * as seen by an anonymous caller. They wrap the object that `requestOf` makes and read headers,
 * cookies, query and body from it with `way.member`, so that what is missing can be noticed in one
 * place. Creating a response throws an `End`, which stops the code being followed right there.
 * `webCalls` does the same for functions of packages, which are found by their names. One context
 * is kept for each request, so that what one function sets in it can be read by a later one.
 */
import type { Located } from '../../../program/values'
import { End } from '../../../sign-in/anonymous/ends'
import { wordsIn } from '../../../sign-in/anonymous/responses'
import {
  decided,
  isMissing,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../../sign-in/anonymous/way'
import { refusal } from '../../../sign-in/refusing'
import { signIn } from '../../ways-to-sign-in'
import { expressRequest, handed, missesSignIn, redirects, requestOf, returning } from './express-request'

// An anonymous request of the Fetch API: handlers take a `Request` and return a `Response`.

/** `new Response(text, { status: 401 })`, `c.json({ error }, 401)`: a response that is created is taken as returned. */
export function answered(way: Way, [said, init]: readonly Thing[]): never {
  // The second argument may be an object with a status or, as in Hono, the status itself. Left
  // out, it becomes a plain `undefined`, which the next line turns into 200.
  const status = init?.is === 'object' ? way.member(init, 'status') : (init ?? plain(undefined))
  // Stays `undefined` when the status isn't known beforehand; the checks below then can't go by
  // the number.
  const code = status.is === 'plain' ? String(status.value ?? 200) : undefined
  // `{ status: found.status }`, from code out of sight that has checked the credentials
  way.isUnsure ||= isMissing(status)
  // Codes are compared as text, which works because they have three digits: `'401' >= '400'`
  // holds, `'302' >= '400'` doesn't. Without a code, the answer counts as an error only if the way
  // has just gone on for what the request lacks.
  const isError = code === undefined ? way.isForWho : code >= '400'
  // Some code refuses with status 200 and says so only in words. Those words count only while
  // `way.isForWho` holds, or a harmless text elsewhere would pass for a refusal.
  const isTold = way.isForWho && refusal.test(wordsIn(said))
  throw new End(isError || isTold ? 'refused' : 'answered', code, said)
}

/** `headers.get('authorization')`, `cookies().get('session')?.value` */
const readBy = (way: Way, all: Thing): Of<'object'> => {
  // A name that isn't plain, such as one from a variable that can't be resolved, gives `unknown`
  // and not `missing`, since nobody can say which entry is meant.
  const read = native(([name]) => (name?.is === 'plain' ? way.member(all, String(name.value)) : unknown))
  const has = native(([name]) => {
    // `log({ hasToken: headers.has('authorization') })` is no way to sign in.
    if (name?.is === 'plain' && String(name.value).toLowerCase() === 'authorization') return decided(false)
    // Goes through `way.member` like `get`, so both ask the same source. Only the very object
    // `missing` proves absence; whatever else is found leaves the test open.
    const found = name?.is === 'plain' ? way.member(all, String(name.value)) : unknown
    return found === missing ? decided(false) : unknown
  })
  // Other names are looked up as entries, so `cookies.session` finds the same as
  // `cookies.get('session')`.
  return objectOf({ get: read, has, getAll: read }, (name) => way.member(all, name))
}

/**
 * Dresses the object of `requestOf` as a `Request`. Names that aren't listed here fall through to
 * that object.
 */
export function webRequest(way: Way, asked: Asked): Of<'object'> {
  const request = requestOf(way, asked)
  const searchParams = readBy(way, way.member(request, 'query'))
  // `searchParams` is a member of its own, while `pathname` and `href` both give the original
  // address; other parts of the address stay `unknown`.
  const address = objectOf({ searchParams }, (name) =>
    /^(?:pathname|href)$/.test(name) ? way.member(request, 'originalUrl') : unknown,
  )
  const body = way.member(request, 'body')
  // `json()`, `formData()` and the other readers of the body share this one function. It hands out
  // fields, by name or through `get` as for form data, only while `way.incomplete` is set, and is
  // `unknown` otherwise. The flag is read at each call, not when the request is built.
  const sent = native(() =>
    way.incomplete
      ? objectOf(
          {
            get: native(([name]) => (name?.is === 'plain' ? way.member(body, String(name.value)) : unknown)),
          },
          (name) => way.member(body, name),
        )
      : unknown,
  )
  // `clone` returns this same object, so a copy reads from the same source. It may refer to
  // `itself` because it runs only after the assignment.
  const itself: Of<'object'> = objectOf(
    {
      headers: readBy(way, way.member(request, 'headers')),
      cookies: readBy(way, way.member(request, 'cookies')),
      nextUrl: address,
      clone: native(() => itself),
      ...Object.fromEntries(['json', 'text', 'formData', 'arrayBuffer', 'blob'].map((name) => [name, sent])),
    },
    (name) => (name === 'url' ? way.member(request, 'originalUrl') : way.member(request, name)),
  )
  return itself
}

/** Handlers of Next.js get the request and its path parameters. */
export const nextRequest = (way: Way, asked: Asked): Handed =>
  returning(way, handed(webRequest(way, asked), objectOf({ params: something })))

/** Those below `pages/api` get other things than the middleware before them. */
export function nextPageRequest(way: Way, asked: Asked): Handed {
  // Both forms are built up front, and `args` picks one for each function by the path of its
  // module: `src/middleware.ts` gets the web request, `pages/api/user.ts` the Express one.
  const web = nextRequest(way, asked)
  const page = expressRequest(way, asked)
  const isOfAll = ({ scope }: Located<'function'>) =>
    /(?:^|\/)(?:middleware|proxy)\.[jt]s$/.test(scope.module.path)
  return { ...web, request: page.request, args: (to, next) => (isOfAll(to) ? web : page).args(to, next) }
}

/** Hono passes one context, which holds the request and creates the response. */
export const honoRequest = (way: Way, asked: Asked): Handed => handed(contextOf(way, webRequest(way, asked)))

/**
 * Keyed by the request object itself and held weakly, so an entry lasts no longer than its
 * request.
 */
const contexts = new WeakMap<Thing, Thing>()

/** The context that holds a request, if that is no context itself. */
export function contextAround(way: Way, request: Thing): Thing {
  // A member `req` marks a context, which is handed back as it is; so is whatever isn't an object,
  // since it can't be wrapped.
  if (request.is !== 'object' || request.members.has('req')) return request
  const known = contexts.get(request) ?? contextOf(way, request)
  contexts.set(request, known)
  return known
}

function contextOf(way: Way, raw: Thing): Thing {
  const headers = way.member(raw, 'headers')
  // Holds what `set` stores, and serves both `get` and `var`. Names that nobody has set go to
  // `missesSignIn`.
  const found = objectOf({}, missesSignIn(way))
  // The methods that create a response, such as `json` and `text`, share this function, so calling
  // one ends the way through `answered`.
  const answer = native((args) => answered(way, args))
  const query = way.member(raw, 'query')
  // `raw` has to stay the web request itself, because `cookie` goes back to it through `req.raw`.
  // With a name, `header` and `query` give one entry; without, `header` gives all of them, but
  // `query` only while `way.incomplete` is set.
  const request = objectOf(
    {
      raw,
      header: native(([name]) => (name ? way.call(way.member(headers, 'get'), [name]) : headers)),
      query: native(([name]) =>
        name ? way.call(way.member(readBy(way, query), 'get'), [name]) : way.incomplete ? query : unknown,
      ),
      parseBody: way.member(raw, 'formData'),
      ...Object.fromEntries(['queries', 'param', 'valid'].map((name) => [name, native(() => unknown)])),
      path: way.member(raw, 'url'),
    },
    (name) => way.member(raw, name),
  )
  const context = objectOf({
    req: request,
    var: found,
    get: native(([name]) => (name?.is === 'plain' ? way.member(found, String(name.value)) : unknown)),
    set: native(([name, value = unknown]) => {
      if (name?.is === 'plain') found.members.set(String(name.value), value)
      return plain(undefined)
    }),
    env: something,
    header: native(() => plain(undefined)),
    status: native(() => plain(undefined)),
    redirect: redirects(way),
    notFound: native(() => {
      // Takes the same course as `answered`, but needs no look at arguments: the status is fixed
      // and counts as refused.
      throw new End('refused', '404')
    }),
    ...Object.fromEntries(['json', 'text', 'html', 'body', 'newResponse'].map((name) => [name, answer])),
  })
  return context
}

/**
 * Tokens and JWTs are both sent as bearer: `basic-auth.basicAuth` gives `basicAuth`, while
 * `jwt.jwt` and `bearer-auth.bearerAuth` give `bearerAuth`.
 */
const nameOf = (name: string) => (name.startsWith('basic') ? 'basicAuth' : 'bearerAuth')

/** A function of a package that reads the request or creates a response. */
type Known = (way: Way, args: readonly Thing[]) => Thing

/**
 * Keys are the module, a dot and the exported name. A stream counts as an answer without
 * arguments, hence with status 200. Redirects pass on only their first argument, the target.
 * `getSignedCookie` takes the secret before the name, so its name is the third argument.
 */
const known: Record<string, Known> = {
  // What middleware gives back to let a request pass, with other headers or cookies perhaps.
  'next/server.NextResponse.next': () => something,
  'next/server.NextResponse.rewrite': () => something,
  ...Object.fromEntries(
    ['Response', 'Response.json', 'next/server.NextResponse', 'next/server.NextResponse.json'].map((name) => [
      name,
      answered,
    ]),
  ),
  ...Object.fromEntries(
    ['Response.redirect', 'next/server.NextResponse.redirect', 'next/navigation.redirect'].map((name) => [
      name,
      (way: Way, args: readonly Thing[]) => way.call(redirects(way), [...args.slice(0, 1)]),
    ]),
  ),
  ...Object.fromEntries(
    ['stream', 'streamText', 'streamSSE'].map((name) => [
      `hono/streaming.${name}`,
      (way: Way) => answered(way, []),
    ]),
  ),
  // `(c, next) => bearerAuth({ token })(c, next)`
  ...Object.fromEntries(
    ['bearer-auth.bearerAuth', 'jwt.jwt', 'basic-auth.basicAuth'].map((name) => [
      `hono/${name}`,
      (way: Way) => native((handed) => way.meet(signIn(nameOf(name)), handed.at(-1) ?? unknown)),
    ]),
  ),
  'next/headers.headers': (way) => way.member(way.request ?? unknown, 'headers'),
  'next/headers.cookies': (way) => way.member(way.request ?? unknown, 'cookies'),
  'hono/cookie.getCookie': (way, [, name]) => cookie(way, name),
  'hono/cookie.getSignedCookie': (way, [, , name]) => cookie(way, name),
}

/** By their names; a `Map`, so that `toString` finds nothing. */
export const webCalls: ReadonlyMap<string, Known> = new Map(Object.entries(known))

/**
 * `way.request` may be the web request or a context around it; `contextAround` makes both a
 * context, so that `req.raw` leads to the cookies either way. Without a name the result is
 * `unknown`.
 */
function cookie(way: Way, name: Thing | undefined): Thing {
  const context = contextAround(way, way.request ?? unknown)
  const request = way.member(way.member(context, 'req'), 'raw')
  return name ? way.call(way.member(way.member(request, 'cookies'), 'get'), [name]) : unknown
}
