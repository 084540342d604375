/*
 * Models the request and the response that Express code works with when nobody has signed in. The
 * request decides by the name of what is read: names of people and credentials go to `way.look`,
 * which tells of a sign-in, and others give fixed values, `way.read` or `unknown`. Methods of the
 * response that send something never return: they throw an `End` with `refused` or `answered` and
 * the status set so far. The Elysia and Fastify requests are built from the same parts.
 */
import { plainTextOf, type Value } from '../../../program/values'
import { End } from '../../../sign-in/anonymous/ends'
import { wordsIn } from '../../../sign-in/anonymous/responses'
import {
  decided,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../../sign-in/anonymous/way'
import { isForOthers } from '../../../sign-in/names'
import { refusal } from '../../../sign-in/refusing'
import { each } from '../../../types/basics'
import { statusNamed } from '../../status'

// An anonymous request as Express hands it to middleware and handlers, and what answers it.

/** Names under which programs keep the signed-in user and credentials. */
const isOfPeople =
  /^(?!.*(?:[cx]srf|challenge|agent|lang|locale|theme|count|max|(?<!ad)min))[\w.-]*(?:user|person|customer|visitor|actor|account|auth|session|token|member|admin|claims|identity|jwt|permission|role|viewer|principal|api_?key|access|secret|credential|log(?:ged_?)?_?in|signed_?in)/i

/**
 * Headers that tell who is calling. `X-Api-Key` and `Authorization` match; `User-Agent`,
 * `Idempotency-Key` and all with `sec-` don't. `cookie` counts only as the whole name.
 */
const showsWho =
  /^(?!.*(?:[cx]srf|idempotency|sec-))(?:.*(?:auth|token|key|secret|session|user(?!-(?:agent|ip))|signature|client-?id)|cookie$)/i

/** Who refuses robots by what they call themselves lets others pass. */
const browser = 'Mozilla/5.0 (X11; Linux x86_64; rv:128.0) Gecko/20100101 Firefox/128.0'

/** Names of credentials in a query or a body. */
export const isToken = /^(?:(?:access|auth)_?token|api_?key|auth|jwt)$/i

/** `res.locals.user`, which middleware sets, is missing in an anonymous request. */
export const missesSignIn = (way: Way) => (name: string) =>
  isForAll.test(name) ? unknown : isOfPeople.test(name) ? way.look('user', name) : plain(undefined)
/**
 * Tested before `isOfPeople`, so `traceSession` gives `unknown` and no look-up of a user. `t$` and
 * `id$` match whole names only, which leaves `token` and `identity` to the people's names.
 */
const isForAll =
  /^(?:db|log|config|setting|i18n|lang|locale|t$|id$|trace|start|body|valid|csrf|csp|nonce|layout|title)/i

/** Middleware of scripts gets the request, mostly other arguments, and then `next`. */
export const handed = (request: Thing, ...others: Thing[]): Handed => ({
  request,
  args: (_, next) => [request, ...others, next],
})

/** Middleware that hasn't called `next` lets a request pass by returning. */
export function returning(way: Way, { args, ...rest }: Handed): Handed {
  // Set by `args` and read by `answer`, so one `Handed` serves one step at a time, `args` first.
  // The last step has nowhere to go on to.
  let goOn: Thing | undefined
  return {
    ...rest,
    args(to, next) {
      goOn = next
      return args(to, next)
    },
    answer() {
      if (goOn && !way.isLast) way.call(goOn, [])
      return undefined
    },
  }
}

export const expressRequest = (way: Way, asked: Asked): Handed =>
  handed(requestOf(way, asked), responseOf(way))

/**
 * Nothing is worked out in advance: each member is a function of its name, run when the program
 * reads it. That matters because look-ups leave their traces on `way`, and a credential nobody
 * reads must leave none.
 */
export function requestOf(way: Way, { method, path }: Asked): Of<'object'> {
  // The order counts: a name that shows who is calling is looked up before the fixed answers, and
  // only what is left, such as `Accept`, is merely read.
  const header = (name: string) =>
    showsWho.test(name)
      ? way.look('header', name)
      : /^user-agent$/i.test(name)
        ? plain(browser)
        : /^host$/i.test(name)
          ? something
          : way.read('header', name)
  const session: Of<'object'> = objectOf({}, (name) => {
    // `session.save(() => res.redirect('/'))`: the callback runs at once, or the answer inside it
    // would never be seen.
    if (/^(?:save|destroy|regenerate|reload|touch)$/.test(name))
      return native(([then]) => (then ? way.call(then, []) : unknown))
    if (name === 'get')
      return native(([key]) => (key?.is === 'plain' ? way.member(session, String(key.value)) : unknown))
    // `isForOthers` overrules a name that sounds like the sender's own. `passport`, `uid` and `id`
    // count as the sender's in any case.
    const isOfSender = isOfPeople.test(name) && !isForOthers.test(name)
    return isOfSender || /^(?:passport|uid|id)$/.test(name) ? way.look('session', name) : unknown
  })
  // `cookies[settings.cookieName]`: what has to be set is hardly ever a theme.
  const cookies = objectOf({}, (name) =>
    isOfPeople.test(name) || /(?:sid|uid|cookie(?:_?name|_?key)?)$/i.test(name)
      ? way.look('cookie', name)
      : unknown,
  )
  // A token in a handler's body may be for something else, such as a new password.
  const sent = (place: 'query' | 'body') =>
    objectOf({}, (name) => {
      // Set when the program reads the field, and kept from then on by `||=`.
      way.isPasswordSent ||= place === 'body' && /^(?:password|passwd|pass|pwd)$/i.test(name)
      // A handler, being last, finds credentials only in the query and under the exact names of
      // `isToken`. Steps before it are taken more broadly: `body.resetToken` is looked up in
      // middleware, but just read in a handler.
      const isKey = way.isLast
        ? place === 'query' && isToken.test(name)
        : isToken.test(name) || /token$/i.test(name)
      return isKey ? way.look(place, name) : way.read(place, name)
    })
  // `req.get(name)` with a name that isn't known can't be told to be a credential, so it gives
  // `unknown`.
  const readsHeader = native(([name]) => (name?.is === 'plain' ? header(String(name.value)) : unknown))
  const ofRoute = (said: string) => {
    way.seeRoute()
    return plain(said)
  }
  // Reading the method only notes that the route was seen; reading an address sets
  // `hasSeenAddress` as well.
  const ofAddress = (said: string) => {
    way.hasSeenAddress = true
    return ofRoute(said)
  }
  const known: Record<string, Thing> = {
    headers: objectOf({}, header),
    get: readsHeader,
    header: readsHeader,
    cookies,
    signedCookies: cookies,
    session,
    query: sent('query'),
    params: something,
    body: sent('body'),
    // `if (req.destroyed || !req.ip) return`: the connection stands.
    ...each('destroyed aborted closed', plain(false)),
    ...each('ip hostname host socket connection app', something),
    baseUrl: unknown,
    isUnauthenticated: native(() => {
      // The look-up comes first, so that asking leaves the same trace as reading `session.user`,
      // though the answer is fixed.
      way.look('session', 'user')
      return decided(true)
    }),
  }
  const request: Of<'object'> = objectOf({}, (name) => {
    // `request.raw.url`: what the server itself has handed over
    if (name === 'raw') return request
    if (name === 'isAuthenticated')
      return native(() => {
        way.look('session', 'user')
        return decided(false)
      })
    if (name === 'method') return ofRoute(method)
    // `originalUrl` is the whole path, while `path` and `url` give `way.below`. An empty one
    // becomes `/`.
    if (name === 'originalUrl') return ofAddress(path || '/')
    if (name === 'path' || name === 'url') return ofAddress(way.below || '/')
    // `hasOwn` keeps names such as `constructor` from being found on the prototype of `known`.
    // What isn't known there falls to the people's names, so `req.user` is looked up as a user.
    return (
      (Object.hasOwn(known, name) ? known[name] : undefined) ??
      // `request.sid`, where a hook has put what the cookie says
      (isOfPeople.test(name) || name === 'sid' ? way.look('user', name) : unknown)
    )
  })
  return request
}

/** `res.redirect('/login')` */
export const redirects = (way: Way): Thing =>
  native((args) => {
    // The address is the last argument, in `redirect('/login')` as in `redirect(302, '/login')`.
    const to = args.at(-1)
    const leads = to?.is === 'plain' && /log-?(?:in|out)|sign-?in|auth/i.test(String(to.value))
    // Going to a login page refuses, and so does any redirect within something named like
    // `forbidden`. Either counts only while `way.isForWho` holds; otherwise the redirect is an
    // ordinary answer.
    const refuses = leads || way.isWithin(/forbid|unauthori[sz]|denied|not_?allowed/i)
    throw new End(way.isForWho && refuses ? 'refused' : 'answered', '302')
  })

/**
 * `express.Response.problem` among the additions becomes the member `problem`. Additions are put
 * in last and so replace built-in methods of the same name.
 */
const own = 'express.Response.'

/**
 * `status` lives in this closure: `status`, `code` and `writeHead` change it, and `answer` reads
 * it when something is sent. Each response therefore needs a call of its own.
 */
export function responseOf(way: Way): Of<'object'> {
  let status: Thing = plain(200)
  const answerWith = (code: string, said?: Thing): never => {
    status = plain(code)
    return answer(said)
  }
  const answer = (said?: Thing): never => {
    // `reply.statusCode = 401`
    const set = response.members.get('statusCode')!
    // `statusCode` starts as the very object `unknown`, so comparing by identity tells whether the
    // program has assigned a value. An assigned one wins over `status(…)`.
    const last = set === unknown ? status : set
    // Codes are compared as text, which works for three digits: `'401' >= '400'`. If the code
    // can't be read, it is an error where the program is deciding who asks or is handling a
    // failure.
    const code = last.is === 'plain' ? String(last.value) : undefined
    // `catch (error) { response.status(error.status).json(…) }`
    const isError = code === undefined ? way.isForWho || way.isFailing : code >= '400'
    // `res.json(…)` with status 200 still refuses if its words do and the question was who is
    // calling.
    const isTold = way.isForWho && refusal.test(wordsIn(said))
    throw new End(isError || isTold ? 'refused' : 'answered', code, said)
  }
  const response = objectOf(
    { locals: objectOf({}, missesSignIn(way)), statusCode: unknown, headersSent: plain(false) },
    (name) => {
      // `res.unauthorized('Who?')` of Sails, or whatever else has added it
      const named = statusNamed(name)
      // Only names of errors become methods; for others there is no member.
      return named && named >= '400' ? native(([said]) => answerWith(named, said)) : undefined
    },
  )
  way.responses.add(response)
  // Setters of headers give back the response, so that chains such as
  // `res.set(…).status(401).json(…)` reach the call that answers.
  const itself = native(() => response)
  const set = (name: string, does: (args: Thing[]) => Thing) => response.members.set(name, native(does))
  for (const name of ['status', 'code'])
    set(name, ([code = unknown]) => {
      // A `started` value may be a constant of a package or a text, which `statusIn` turns into a
      // number.
      status = code.is === 'started' ? statusIn(code.value) : code
      return response
    })
  set('sendStatus', ([code = unknown]) => {
    status = code
    return answer()
  })
  set('writeHead', ([code = unknown]) => {
    status = code
    return response
  })
  // The first of these ends the request, even `write`, since `answer` throws.
  // `res.status(401).json(body)` ends as `refused` with `401`.
  for (const name of ['render', 'json', 'jsonp', 'send', 'end', 'sendFile', 'download', 'write'])
    set(name, ([said]) => answer(said))
  response.members.set('redirect', redirects(way))
  for (const name of 'set header headers setHeader type contentType cookie clearCookie append vary location links attachment removeHeader format'.split(
    ' ',
  ))
    response.members.set(name, itself)
  // `express.response.problem = function (error) { this.status(500).json({ error }) }`
  for (const [path, added] of way.tracer.added)
    if (path.startsWith(own)) response.members.set(path.slice(own.length), way.started(added, true))
  return response
}

/**
 * For a constant of a package the last part of its path names the status, as `UNAUTHORIZED` in
 * `HttpStatus.UNAUTHORIZED`. The text `401` becomes the number 401, and what gives no text stays
 * `unknown`.
 */
const statusIn = (value: Value): Thing => {
  const status = value.is === 'outside' ? statusNamed(value.path.split('.').at(-1)!) : plainTextOf(value)
  return status ? plain(Number(status)) : unknown
}
