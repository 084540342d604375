import type { Mark } from '../../../code'
import {
  isKnown,
  list,
  type Outside,
  oneOf,
  outside,
  text,
  unknown as unknownValue,
  unset,
  type Value,
} from '../../../program/values'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { noToken } from '../../../sign-in/anonymous/foreign'
import {
  decided,
  type Given,
  isMissed,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Asked, ForeignCall, Handed, HandsOver, Way } from '../../../sign-in/anonymous/way'
import { foreignGuard } from '../../../sign-in/foreign-guards'
import { paramDecorator } from '../nest-metadata'
import { findsGuests, passportGuard, waysOf } from '../nest-passport'
import { expressRequest } from './express-request'

// An anonymous request as Nest passes it: guards get an execution context, middleware the request, and handlers what
// the decorators of their parameters ask for.

const contextOf = (way: Way): Thing => {
  const request = way.request ?? unknown
  const given: Thing = { is: 'list', items: [request, something] }
  const context: Of<'object'> = objectOf({
    ...Object.fromEntries(['switchToHttp', 'getNext'].map((name) => [name, native(() => context)])),
    getType: native(() => plain('http')),
    getRequest: native(() => request),
    getResponse: native(() => something),
    getArgs: native(() => given),
    getArgByIndex: native(([at]) => (at?.is === 'plain' && at.value === 0 ? request : something)),
    getHandler: native(() => started(outside('nest.Handler'), true)),
    getClass: native(() => started(outside('nest.Class'), true)),
    getContext: native(() => objectOf({ req: request, request })),
  })
  return context
}

/** `@Req() request`, `@Query('token') token`, `@CurrentUser() user` */
function argument(way: Way, marks: readonly Mark[], decorator: (mark: Mark) => Value): Thing {
  const [mark] = marks
  if (!mark) return unknown
  const [first] = mark.args
  const name = first?.value.is === 'text' ? first.value.value : undefined
  const part = (of: string) => {
    const whole = way.member(way.request ?? unknown, of)
    return name === undefined ? whole : way.member(whole, name)
  }
  switch (mark.name) {
    case 'Req':
    case 'Request':
      return way.request ?? unknown
    case 'Query':
      return part('query')
    case 'Headers':
      return part('headers')
    case 'Session':
      return part('session')
    case 'Res':
    case 'Response':
    case 'Param':
    case 'Body':
      return unknown
    default: {
      const made = oneOf(decorator(mark))
      const reads = made.is === 'outside' && made.path === paramDecorator ? made.args?.[0] : undefined
      if (reads?.is !== 'function') return isPerson.test(mark.name) ? way.look('user', mark.name) : unknown
      return way.call(started(reads, true), [
        name === undefined ? plain(undefined) : plain(name),
        contextOf(way),
      ])
    }
  }
}

export const isPerson = /(?:user(?:_?id|session|info)?|account|member|claims|identity)$/i

/**
 * @param decorator what a decorator of the program is
 * @param headers takes the names of those that guards read
 */
export const nestRequest =
  (decorator: (mark: Mark) => Value, headers: Set<string>): HandsOver =>
  (way: Way, asked: Asked): Handed => {
    const { request, args } = expressRequest(way, asked)
    const all = way.member(request, 'headers')
    const read = objectOf({}, (name) => {
      if (goOn) headers.add(name)
      return way.member(all, name)
    })
    if (request.is === 'object') request.members.set('headers', read)
    let goOn: Thing | undefined
    return {
      request,
      args(to, next) {
        const { name, parameters } = to.code
        goOn = name === 'canActivate' ? next : undefined
        if (goOn) return [contextOf(way)]
        // A function as middleware; `login(@Body() body, @Res() response, @Req() request)` is a handler.
        const isPlain = parameters.length === 3 && parameters.every(({ marks }) => marks.length === 0)
        if (name === 'use' || isPlain) return args(to, next)
        return parameters.map((one) => argument(way, one.marks, decorator))
      },
      // `return Boolean(request.user)`: a guard lets a request pass if it returns true.
      answer(given) {
        if (!goOn) return undefined
        const next = goOn
        goOn = undefined
        const isForWho = way.isForWho || isMissed(given)
        if (way.decide(given)) way.call(next, [])
        // `return this.limits.slowDown(request.ip)` may refuse a request, but not for a missing sign-in.
        return new End('refused', isForWho || given.is === 'plain' ? '403' : undefined)
      },
    }
  }

/** What a guard is called says no more than that it is one: `ThrottlerGuard` */
export const withoutGuard = (one: Outside): Outside => ({
  ...one,
  path: one.path.replace(/(?<=\w)Guard\b/g, ''),
})

/** `AuthGuard(['jwt', 'api-key'])`: asks the strategies of Passport who sends a request. */
function askStrategies(way: Way, names: readonly (string | undefined)[], handles: Thing): Thing {
  const found = names.map((name) => waysOf(way.tracer, name ?? 'jwt'))
  // `AuthGuard('local')`: a login route is sent a password.
  if (found.includes('signs in here')) {
    way.isSigningIn = true
    if (way.request?.is === 'object') way.request.members.set('user', something)
    return something
  }
  const known = found.flat() as Exclude<(typeof found)[number], string>
  const asked = known.length > 0 ? known : [undefined]
  way.miss()
  if (names.some((name) => findsGuests(way.tracer, name))) {
    way.isGuest = true
    way.signIns.push(...asked)
  } else {
    const before = way.signIns.length
    way.signIns.push(...asked)
    if (handles.is !== 'function') throw new Thrown(noToken)
    way.call(handles, [plain(null), decided(false), missing, contextOf(way), missing])
    way.signIns.length = before
  }
  // Later guards may ask for the user that it would have found.
  const { request } = way
  if (request?.is === 'object') {
    const { reads } = request
    request.reads = (name) => {
      if (isPerson.test(name)) way.signIns.push(...asked)
      return reads?.(name)
    }
  }
  return something
}

const namesOf = ({ data }: Outside) => (Array.isArray(data) ? data : [undefined]) as (string | undefined)[]

/** A guard that leaves it to Passport; its arguments are what handles the outcome. */
export function meetGuard(way: Way, one: Value, next: Thing): Thing | undefined {
  if (one.is !== 'outside' || !one.path.startsWith(passportGuard)) return undefined
  const [handles = unknownValue] = one.args ?? []
  askStrategies(way, namesOf(one), started(handles, true))
  return way.call(next, [])
}

/** `this.guard.canActivate(context)` of such a guard that is injected */
export function callGuard(way: Way, { to, path }: ForeignCall): Thing | undefined {
  if (!to || path !== `${passportGuard}.canActivate`) return undefined
  const handles = to.self ? way.member(started(to.self, true), 'handleRequest') : unknown
  return askStrategies(way, namesOf(to), handles)
}

/** `super.canActivate(context)`, `super.handleRequest(error, user, info)` */
export function inheritedGuard(
  way: Way,
  { code, module }: Extract<Value, { is: 'type' }>,
  name: string,
  args: Given,
  self: Thing | undefined,
): Thing | undefined {
  const [base] = code.bases
  const made = base?.is === 'of-value' ? oneOf(way.tracer.evaluate(base.value, module.scope)) : undefined
  if (made?.is === 'outside' && made.path === passportGuard) {
    if (name === 'canActivate')
      return askStrategies(way, namesOf(made), self ? way.member(self, 'handleRequest') : unknown)
    if (name !== 'handleRequest') return undefined
    const [error = unknown, user = unknown] = args
    if (way.truthOf(error) === true) throw new Thrown(error)
    if (way.decide(user)) return user
    throw new Thrown(noToken)
  }
  if (name !== 'canActivate' || !base) return undefined
  const above = way.tracer.meanings.of({ type: base, module })
  if (above.is !== 'foreign') return undefined
  return way.obey(
    foreignGuard(withoutGuard(outside(`${above.name}()`))),
    native(() => plain(true)),
  )
}

/** `reflector.getAllAndOverride('public', [context.getHandler(), context.getClass()])` */
export function readMetadata(way: Way, { to, path, args }: ForeignCall): Thing | undefined {
  if (!to || !/^@nestjs\/core\.Reflector\.get|^Reflect\.getMetadata$/.test(path)) return undefined
  way.seeRoute()
  const found = oneOf(way.tracer.call(to, args.map(asValue), way.module))
  way.isRouteUnread ||= !isKnown(found)
  // Whatever it is, it is there.
  return found.is === 'list' && found.open ? something : started(found, true)
}

const asValue = (one: Thing): Value =>
  one.is === 'started'
    ? one.value
    : one.is === 'list'
      ? list(one.items.map(asValue))
      : one.is === 'plain' && typeof one.value === 'string'
        ? text(one.value)
        : unset
