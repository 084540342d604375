import { statusNamed } from '../../frameworks/status'
import type { Outside } from '../../program/values'
import { isHarmless } from '../names'
import { End, Thrown } from './ends'
import { statusIn } from './responses'
import {
  type Given,
  isEmpty,
  isMissing,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  unknown,
  vain,
} from './things'
import type { Way } from './way'

// What functions of packages do with an anonymous request and what was read from it, as far as their names say it.

/** These run their callback later, or on an event. */
const callsLater =
  /(?:^|\.)(?:on|once|off|addEventListener|set(?:Interval|Timeout|Immediate)|nextTick|queueMicrotask|waitUntil|finally)$/
const checks = /(?:verif|validat|decode|decrypt|authenticat|introspect|unseal)\w*$|(?:^|\.)auth$/i
export const makesError =
  /(?:Error|Exception|Problem|Unauthorized|Forbidden|Boom)\w*$|^(?:http-errors|createError|@hapi\/boom)\b/i

const finds = /(?:^|\.)(?:find|get|load|fetch|first|one)(?:_?(?:one|first|by|or_?fail|unique|where)\w*)?$/i

/** `orders.findBy('code', code)` finds nothing without a code; where other arguments say more, that may be a filter. */
const findsNothing = (path: string, args: Given): boolean =>
  finds.test(path) &&
  args.some(lacksAll) &&
  args.every((one) => one.is === 'plain' || one.is === 'list' || lacksAll(one))

function lacksAll(one: Thing): boolean {
  if (one.is !== 'object') return isEmpty(one)
  const parts = one.members.get('where') ?? one
  return parts.is === 'object' ? parts.members.size > 0 && [...parts.members.values()].every(lacksAll) : false
}

/** An error that a token is missing. */
export const noToken: Thing = {
  is: 'object',
  members: new Map<string, Thing>([['message', plain('unauthorized')]]),
}

export function callForeign(
  way: Way,
  to: Outside | undefined,
  args: Given,
  self?: Thing,
  method = '',
): Thing {
  const path = to?.path ?? method
  const known = way.language.call(way, { to, path, args, ...(self && { self }) })
  if (known) return known
  if (makesError.test(path)) return errorOf(path, args)
  // `passport.session()(req, res, next)`
  const [first = unknown] = args
  const next = args.at(-1)
  if (to && way.isRequest(first) && next?.is === 'native') return way.meet(to, next)
  const isRequest = args.some((one) => way.isRequest(one))
  // `new Problem(503).send(response)`
  const isAnswer = args.some((one) => way.responses.has(one))
  const failed = isAnswer && self?.is === 'object' ? statusIn(self.members.get('status')) : undefined
  if (failed && failed >= '400') throw new End('refused', failed)
  // `sso.middleware(options)(request, next)`: it may refuse the request.
  way.isUnsure ||= !to && !isHarmless(method) && way.isRequest(first) && next?.is === 'native'
  const isOther = isHarmless(path)
  // Harmless functions, such as loggers, don't refuse a request.
  if (isRequest && !isOther) way.isShown = true
  // `sso.find(request)`, `users.findByToken(token)`: nothing is found.
  const lacks = [...args, ...(args.named?.values() ?? [])].some(
    (one) => !way.isRequest(one) && lacksSomething(one),
  )
  way.isKeyShown ||= lacks && !isOther
  const isVain = way.incomplete
    ? findsNothing(path, args)
    : isOther
      ? lacks && checks.test(path)
      : isRequest || lacks || (self !== undefined && isMissing(self))
  const found: Thing = isVain ? vain : unknown
  // Within `try`, a check without a credential is taken to throw.
  if (isVain && way.isPrepared && checks.test(path)) {
    way.miss()
    throw new Thrown(noToken)
  }
  // `storage.run(context, next)`
  const callback = args.findLast((one) => one.is === 'function')
  const goesOn = callback ? undefined : args.findLast((one) => one.is === 'native')
  if (goesOn && !callsLater.test(path)) return way.call(goesOn, [])
  if (callback?.is === 'function' && !callsLater.test(path)) {
    // `parse(request, response, (problem) => …)` stands in for `next`.
    const isNext = way.isRequest(first) && args.length === 3
    const isErrorFirst = isNext || /^_*(?:e|er|err|error)$/.test(callback.code.parameters[0]?.name ?? '')
    const given = way.call(callback, isErrorFirst ? [plain(null), found] : [found, found])
    // `wrap(list)`, `db.transaction((trx) => …)`
    return isVain ? found : given.is === 'plain' && !given.isMissed ? unknown : given
  }
  return found
}

export const lacksSomething = (one: Thing): boolean =>
  isEmpty(one) ||
  (one.is === 'object' &&
    [...one.members.values()].some(
      (part) => isEmpty(part) || (part.is === 'object' && [...part.members.values()].some(isEmpty)),
    ))

/** `new CustomError('Unauthorized', 401)` of a package, `createError(401)` */
export function errorOf(path: string, args: Given): Of<'object'> {
  // `new TRPCError({ code: 'UNAUTHORIZED' })`
  const parts = [...args, ...(args.named?.values() ?? [])].flatMap((one) =>
    one.is === 'object' ? [one, ...one.members.values()] : [one],
  )
  const said = parts.flatMap((one) => (one.is === 'plain' && one.value !== undefined ? [one.value] : []))
  const status =
    parts.map(statusIn).find((one) => one !== undefined && one >= '400') ??
    said.map((one) => statusNamed(String(one))).find(Boolean) ??
    statusNamed(path.split(/[.\\]/).at(-1) ?? '')
  return objectOf({
    name: plain(path),
    message: plain(said.join(' ')),
    ...(status !== undefined && { status: plain(Number(status)) }),
  })
}

export function makeForeign(way: Way, to: Outside, args: Given): Thing {
  const { path } = to
  const known = way.language.make?.(way, { to, path, args })
  if (known) return known
  return makesError.test(path) ? errorOf(path, args) : something
}
