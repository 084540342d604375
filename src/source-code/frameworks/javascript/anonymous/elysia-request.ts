/*
 * Builds the one context object that Elysia hooks and handlers take from an anonymous request, and
 * works out from their result whether the request ends there. What the context knows of headers,
 * query, path and cookies comes from the request that `requestOf` models for Express. `args` has
 * to run before `answer`: it keeps the next step and whether the hook derives values, and `answer`
 * needs both. A status left in `set` is shared the same way, through the object that sits in the
 * context.
 */
import { End } from '../../../sign-in/anonymous/ends'
import {
  decided,
  isMissing,
  native,
  objectOf,
  something,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../../sign-in/anonymous/way'
import { isDeriving } from '../elysia-hooks'
import { missesSignIn, redirects, requestOf } from './express-request'
import { answered, webRequest } from './web-request'

// An anonymous request as Elysia passes it: hooks and handlers take what they need out of one context.

/** `const user = await jwt.verify(cookie.auth.value)` gives `false` without a token. */
const tokens = (way: Way): Thing =>
  objectOf({
    verify: native(([token = unknown]) => {
      if (!isMissing(token)) return unknown
      way.miss()
      // No throw here: the program's own `if (!user)` has to run and decide.
      return decided(false)
    }),
    sign: native(() => unknown),
  })

export function elysiaRequest(way: Way, asked: Asked): Handed {
  const request = requestOf(way, asked)
  const cookies = way.member(request, 'cookies')
  const set = objectOf({ headers: objectOf({}) })
  const missing = missesSignIn(way)
  const status = native(([code = unknown, said = unknown]) => answered(way, [said, code]))
  const context = objectOf(
    {
      request: webRequest(way, asked),
      // Each is there, whether the request has it or not.
      cookie: objectOf({}, (name) =>
        objectOf({
          value: way.member(cookies, name),
          ...Object.fromEntries(['set', 'remove', 'update'].map((one) => [one, native(() => unknown)])),
        }),
      ),
      set,
      status,
      error: status,
      redirect: redirects(way),
      store: unknown,
      body: unknown,
      params: something,
    },
    (name) => {
      if (/^(?:headers|query|path)$/.test(name)) return way.member(request, name)
      if (name === 'bearer') return way.look('header', 'Authorization')
      // This has to come before `missing`, whose pattern of people's names matches `jwt` as well
      // and would look up a user instead of giving an object with `verify`.
      return /jwt/i.test(name) ? tokens(way) : missing(name)
    },
  )
  let goOn: Thing | undefined
  let adds = false
  return {
    request: context,
    args(to, next) {
      goOn = next
      adds = isDeriving(to.code)
      return [context]
    },
    answer(given) {
      const said = set.members.get('status')
      const code = said?.is === 'plain' ? String(said.value) : undefined
      // At the end of the chain only the status counts: `set.status = 401` refuses, while 200 or
      // none gives no `End`.
      if (way.isLast || !goOn) return code && code >= '400' ? new End('refused', code) : undefined
      const isNothing = given.is === 'unknown' || (given.is === 'plain' && given.value === undefined)
      // A hook that returns a value stops the chain. Without a status that is a refusal; with
      // `302` it is an answer.
      if (!adds && !isNothing) return new End(code && code < '400' ? 'answered' : 'refused', code)
      // What a deriving hook returns joins the context before the next step runs, so that later
      // steps can read it.
      if (given.is === 'object') for (const [name, value] of given.members) context.members.set(name, value)
      way.call(goOn, [])
      return undefined
    },
  }
}
