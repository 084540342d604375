/*
 * Builds the context that Koa middleware shares and reads the outcome from it afterwards. Names
 * that the context doesn't hold are asked of the request. Middleware refuses by throwing, or by
 * setting a status that `answer` finds later, so `answer` makes sense only after the middleware
 * has run.
 */
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { native, objectOf, type Thing, unknown } from '../../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../../sign-in/anonymous/way'
import { handed, missesSignIn, redirects, requestOf } from './express-request'

// An anonymous request as Koa passes it: one context holds the request and the response.

export function koaRequest(way: Way, asked: Asked): Handed {
  const request = requestOf(way, asked)
  const members = ['state', 'session'].map((name): [string, Thing] => [name, way.member(request, name)])
  const thrown = ([status = unknown, message = unknown]: Thing[]) => new Thrown(objectOf({ status, message }))
  const context = objectOf(
    {
      request,
      ...Object.fromEntries(members),
      state: objectOf({}, missesSignIn(way)),
      cookies: objectOf({
        get: native(([name]) =>
          name?.is === 'plain' ? way.member(way.member(request, 'cookies'), String(name.value)) : unknown,
        ),
        set: native(() => unknown),
      }),
      throw: native((args) => {
        throw thrown(args)
      }),
      assert: native(([test = unknown, ...rest]) => {
        // The test is cut off first, so `assert(user, 401, 'Who?')` throws the same as `throw(401,
        // 'Who?')`.
        if (!way.decide(test)) throw thrown(rest)
        return unknown
      }),
      redirect: redirects(way),
    },
    (name) => way.member(request, name),
  )
  // Koa sends what the context holds when all middleware has returned.
  const answer = (): End | undefined => {
    const response = context.members.get('response')
    // Reads the members directly, so only what was set counts, and the context goes before its
    // response.
    const [status, body] = ['status', 'body'].map(
      (name) =>
        context.members.get(name) ?? (response?.is === 'object' ? response.members.get(name) : undefined),
    )
    if (!status && !body) return undefined
    const code = status?.is === 'plain' ? String(status.value) : '200'
    // Codes are compared as text, which works for three digits: '404' is refused, '302' answered.
    return new End(code >= '400' ? 'refused' : 'answered', code)
  }
  context.members.set('response', objectOf({}))
  return { ...handed(context), answer }
}
