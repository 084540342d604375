import { sessionCookie } from '../../../libraries/script-sessions'
import {
  decided,
  type Given,
  isMissed,
  isMissing,
  missing,
  Names,
  type Of,
  plain,
  something,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Language, Way } from '../../../sign-in/anonymous/way'
import { isForOthers } from '../../../sign-in/names'
import { signInWithCookie } from '../../../sign-in/sign-ins'
import { statusNamed } from '../../status'
import { checkedByTable } from '../checked'
import { meetPackaged } from '../packaged-guards'
import { call, ofRequest } from './calls'
import { answer, isError, keptFor, lost, showsWho, statusIn } from './kept'
import { written } from './requests'
import { implemented, listed, ofObject, ofType } from './types'

// What Go and its packages do with an anonymous request.

const saysError = /^_*(?:e|er|err|error|\w*Err(?:or)?)$/
const saysWhether = /^(?:ok|found|exists|is\w*|has\w*|valid)$/

/**
 * `user, err := find(token)`, where there is no token: the last of them says so. What else a handler needs, such as
 * a database, fails whoever asks.
 */
function results(way: Way, given: Thing, names: readonly string[]): readonly Thing[] | undefined {
  if (way.isLast && given.is === 'unknown' && !given.isMissed && !given.isThere && given !== ofRequest)
    return names.map((name) => (saysError.test(name) ? plain(null) : unknown))
  if (!isMissing(given)) return undefined
  return names.map((name) =>
    saysError.test(name) ? lost : saysWhether.test(name) ? decided(false) : missing,
  )
}

/** `func (c *Context) Page(status int, page Page) error`: whatever it writes, the status says how the request ends. */
const writes =
  /json|xml|html|page|blob|render|respon[ds]|reply|write|send|answer|err(?:or)?(?:s|f|$)|fail|abort|problem/i

const holdsWriter = (way: Way, one: Thing | undefined, depth = 0): boolean =>
  one !== undefined &&
  (one === keptFor(way).writer ||
    (one.is === 'object' &&
      one.type !== undefined &&
      depth < 3 &&
      [...one.members.values()].some((part) => holdsWriter(way, part, depth + 1))))

/** What is handed to it tells nothing of the request, and it gives no error back. */
function isAside(way: Way, to: Of<'function'>, args: Given, self: Thing | undefined): boolean {
  const isAbout = (one: Thing | undefined): boolean =>
    one !== undefined &&
    (way.isRequest(one) ||
      one === keptFor(way).context ||
      one === keptFor(way).request.members.get('Header') ||
      isError(one) ||
      isMissed(one) ||
      one.is === 'native' ||
      one.is === 'function' ||
      (one.is === 'plain' && typeof one.value === 'string') ||
      (one.is === 'list' && one.items.some(isAbout)) ||
      (one.is === 'object' &&
        (one.type !== undefined ||
          [...one.members.values()].some((part) => part !== one && way.isRequest(part)))))
  const about = [...args, to.self, self]
  const status = args.find((one) => one.is === 'plain' && typeof one.value === 'number' && statusIn(one))
  if (status && writes.test(to.code.name) && about.some((one) => holdsWriter(way, one)))
    return answer(way, status, args.at(-1))
  if (to.names.around instanceof Names || about.some(isAbout)) return false
  // `func forUsers(settings *Settings) Level { return Users }`
  const { body, returns } = to.code
  if (body.length <= 1) return false
  // `func isTest() bool`
  if (args.length === 0 && returns?.is === 'named' && returns.name === 'bool' && body.length < 6) return false
  return !/error|Handler|"function"/i.test(written(returns))
}

export const goLanguage: Language = {
  hasZeros: true,
  results,
  ofType,
  implemented,
  ofObject,
  ofList: listed,
  isAside,
  call,
  gives: checkedByTable,
  meet: meetPackaged,
  kept(_, path) {
    if (path === 'http.ErrNoCookie') return lost
    const status = /^(?:http|fiber|iris)\.Status([A-Z]\w+)$/.exec(path)?.[1]
    const code = status && statusNamed(status)
    return code ? plain(Number(code)) : undefined
  },
  named: (way, name) =>
    // Most installations let nobody do without a sign-in, and show what is public to all.
    /(?:log_?in|sign_?in)_?required|require_?sign_?in|^private(?:_?mode)?$|auto_?log_?in|anonymous_?(?:user|access)|^no_?auth$|(?:disable|skip|bypass)\w*auth|^(?:is_?)?demo(?:_?mode)?$/i.test(
      name,
    )
      ? plain(undefined)
      : // `if settings.RequireAuth { … }`
        /^(?:require|need)s?_?auth$|auth_?required$/i.test(name)
        ? something
        : /^(?:current|auth\w*|logged_?in)_?user$/i.test(name) &&
            !isForOthers.test(name) &&
            showsWho.test(name)
          ? way.look('user', name)
          : undefined,
  session(tracer) {
    const cookie = sessionCookie(tracer)
    return cookie ? signInWithCookie(cookie) : undefined
  },
}
