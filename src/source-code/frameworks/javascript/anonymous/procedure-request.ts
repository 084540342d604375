import { oneOf, type Value } from '../../../program/values'
import { native, objectOf, something, started, type Thing, unknown } from '../../../sign-in/anonymous/things'
import type { Asked, Handed, HandsOver, Way } from '../../../sign-in/anonymous/way'
import { missesSignIn } from './express-request'
import { webRequest } from './web-request'

// An anonymous request as procedures get it: one object holds the context, which the program makes of each request.

/** @param makes the program's function that does */
export const procedureRequest =
  (makes: Value | undefined): HandsOver =>
  (way: Way, asked: Asked): Handed => {
    const request = webRequest(way, asked)
    const maker = makes && oneOf(makes)
    let context: Thing | undefined
    const contextOf = () => {
      const given = objectOf({ req: request, request, res: something })
      const made = maker?.is === 'function' ? way.call(started(maker, true), [given]) : unknown
      return made.is === 'unknown' ? objectOf({}, missesSignIn(way)) : made
    }
    return {
      request,
      args(_, next) {
        context ??= contextOf()
        // `next({ ctx: { user } })` adds to it.
        const goOn = native(([said]) => {
          const added = ['ctx', 'context'].flatMap((name) =>
            said?.is === 'object' ? (said.members.get(name) ?? []) : [],
          )[0]
          if (added?.is === 'object' && context?.is === 'object')
            for (const [name, one] of added.members) context.members.set(name, one)
          return way.call(next, [])
        })
        return [
          objectOf({ ctx: context, context, next: goOn, input: unknown, path: something, type: something }),
        ]
      },
    }
  }
