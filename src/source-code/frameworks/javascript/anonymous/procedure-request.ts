import { oneOf, type Value } from '../../../program/values'
import { native, objectOf, something, started, type Thing, unknown } from '../../../sign-in/anonymous/things'
import type { Asked, ForeignCall, Handed, HandsOver, Way } from '../../../sign-in/anonymous/way'
import { missesSignIn } from './express-request'
import { contextAround, webRequest } from './web-request'

// An anonymous request as procedures get it: one object holds the context, which the program makes of each request.

export interface ContextMaker {
  /** The program's function that does. */
  makes: Value | undefined
  /** The handler that it stands in, which may find the user before. */
  around: Value | undefined
}

/** Thrown when a handler hands the request on to procedures. */
class HandedOn {
  constructor(readonly makes: Thing) {}
}

/** `createOpenApiFetchHandler({ req, router, createContext: () => contextOf(session) })` */
export function handOnTo(way: Way, { path, args: [said] }: ForeignCall): undefined {
  if (said?.is === 'object' && /^trpc-(?:to-)?(?:openapi|swagger)\./.test(path) && said.members.has('router'))
    throw new HandedOn(way.member(said, 'createContext'))
}

function makerIn(way: Way, { makes, around }: ContextMaker, request: Thing): Thing {
  const maker = started(oneOf(makes), true)
  const handler = oneOf(around)
  if (handler.is !== 'function') return maker
  try {
    way.call(started(handler, true), [
      handler.code.parameters[0]?.name === 'c' ? contextAround(way, request) : request,
    ])
  } catch (error) {
    if (error instanceof HandedOn) return error.makes
    throw error
  }
  return maker
}

export const procedureRequest =
  (context: ContextMaker): HandsOver =>
  (way: Way, asked: Asked): Handed => {
    const request = webRequest(way, asked)
    let made: Thing | undefined
    const contextOf = () => {
      const maker = makerIn(way, context, request)
      const given = objectOf({ req: request, request, res: something })
      const made = maker.is === 'function' ? way.call(maker, [given]) : unknown
      return made.is === 'unknown' ? objectOf({}, missesSignIn(way)) : made
    }
    return {
      request,
      args(_, next) {
        made ??= contextOf()
        const own = made
        // `next({ ctx: { user } })` adds to it.
        const goOn = native(([said]) => {
          const added = ['ctx', 'context'].flatMap((name) =>
            said?.is === 'object' ? (said.members.get(name) ?? []) : [],
          )[0]
          if (added?.is === 'object' && own.is === 'object')
            for (const [name, one] of added.members) own.members.set(name, one)
          return way.call(next, [])
        })
        return [
          objectOf({ ctx: own, context: own, next: goOn, input: unknown, path: something, type: something }),
        ]
      },
    }
  }
