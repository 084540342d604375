import { isKeyHeader } from '../../frameworks/ways-to-sign-in'
import type { Guard } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { bySettings, isForEverybody, isOfPermission, parted } from './settings'
import { signInsOf } from './sign-ins'
import type { Language } from './way'
import type { Outcome, Outcomes } from './ways'

// What code does with an anonymous request, judged by the outcomes of its execution paths.

const isRefusal = (status: string | undefined) => /^40[13]$/.test(status ?? '')

/** Judges a handler, together with the middleware that was followed before it. */
export function judgeHandler(tracer: Tracing, language: Language, ways: Outcomes): Guard {
  const ended = ways.filter(({ how, isReached }) => how === 'answered' && isReached)
  // `if address != usual(address): return redirect(usual(address))`: that page asks, too.
  const isElsewhere = ended.every(({ status }) => /^30/.test(status ?? ''))
  const leadsOn = isElsewhere && tracer.contract.method === 'GET' && ways.some(isRefusedForWho)
  const answered = leadsOn ? [] : ended
  // `if (req.user) return next(); throw …` refuses an anonymous request, in middleware or a handler.
  const missed = ways.filter(
    ({ how, status, isReached, way }) =>
      (way.missedAfter !== undefined || isRefusal(status)) &&
      (isReached ? how === 'refused' : how !== 'open'),
  )
  const isOpen = ways.some(({ how }) => how === 'open')
  // If some execution paths of the handler weren't tried, one of them may answer.
  const isSure = missed.some((one) => isRefusal(one.status) || isSettled(one, ways))
  const isTold =
    !ways.isCut ||
    (isSure && missed.every(({ isReached, way }) => !isReached || way.isForWho)) ||
    isTriedOut(ways) ||
    isRefusedThroughout(ways)
  if (answered.length === 0 && !isOpen && isTold && missed.length > 0) {
    // Whoever sends a wrong password needs no sign-in before that.
    if (ways.every(({ way, isReached }) => way.isSigningIn && isReached)) return { does: 'answers' }
    // `if not settings.is_test: raise HTTPException(401)` lets nobody in, whatever is sent.
    if (ways.every(refusesAll)) return { does: 'unknown' }
    return { does: 'asks', ...signInsOf(tracer, language, missed, ways) }
  }
  const isForWho = isDecidedByMissing(
    missed.filter(({ way }) => !way.isSigningIn),
    answered,
  )
  const asking = [
    ...(isForWho ? missed : ways.filter((one) => isKept(one) && one.way.missedAfter !== undefined)),
    ...answered.filter(({ way }) => way.isGuest),
  ]
  const kept = missed.filter(({ isReached }) => !isReached)
  if (answered.length > 0 && asking.length > 0) {
    // A handler may refuse requests itself, and do without where a setting has no key.
    const isLeft = () => bySettings(asking, answered)?.isLeftToSettings === true
    const found =
      bySettings(kept, answered) ??
      (areRead(ways, asking, answered) && { does: 'asks some', ...(isLeft() && { isLeftToSettings: true }) })
    if (found) return { ...found, ...signInsOf(tracer, language, asking) }
  }
  // A handler that reads no credentials is public, even if it only answers errors such as 404.
  const asksNobody =
    !ways.isCut &&
    ways.every(
      ({ how, status, isReached, way }) =>
        isReached &&
        how !== 'open' &&
        !way.isUnsure &&
        way.looked.length === 0 &&
        !/^40[135]$/.test(status ?? ''),
    )
  const isPublic =
    (answered.length > 0 || asksNobody) &&
    !isForWho &&
    !isUntold(ways) &&
    !ways.some(isVain) &&
    !ways.some(({ status, way }) => status === '401' && isOfPermission(way)) &&
    !kept.some(isTurnedAway) &&
    !(answered.length > 0 && answered.every((one) => readsKey(one) || lacksKey(one)))
  return { does: isPublic ? 'answers' : 'unknown' }
}

const refusesAll = ({ way }: Outcome): boolean =>
  way.missedAfter === undefined && way.looked.length + way.signIns.length === 0 && !way.isShown

/** Judges middleware on its own: others answer what it lets pass. */
export function judgeMiddleware(tracer: Tracing, language: Language, ways: Outcomes): Guard {
  const passed = ways.filter(({ how }) => how === 'passed')
  const kept = ways.filter(({ how }) => how !== 'passed' && how !== 'open')
  const missed = kept.filter(({ status, way }) => way.missedAfter !== undefined || isRefusal(status))
  const looking = ways.filter(
    ({ way }) => way.looked.length + way.signIns.length > 0 || way.foreign || way.missedAfter !== undefined,
  )
  const by = looking.length > 0 ? signInsOf(tracer, language, looking) : {}
  const isTold = !ways.isCut || missed.every(({ way }) => way.isForWho)
  // `{ success: false }` with status 200 refuses a request, too, unless code that can't be read has served it.
  const isRefused = missed.every(
    ({ how, status, way }) => how === 'refused' || /^3/.test(status ?? '') || !way.isShown,
  )
  if (kept.length === ways.length && isRefused && isTold && missed.length > 0 && looking.length > 0)
    return { does: 'asks', ...by }
  // Without a look at who sends a request, it refuses others, such as those from elsewhere.
  const mayAsk =
    (passed.length === 0 && kept.length < ways.length) ||
    kept.some((one) => one.status === '401' && !one.way.isSigningIn && !isForEverybody(one, passed)) ||
    isDecidedByMissing(missed, passed) ||
    passed.some(({ way }) => way.isUnsure)
  if (!mayAsk) return { does: 'passes', ...by }
  // `405` and `503` tell of the server, whoever asks.
  const isForSome =
    missed.some(
      ({ status, way }) => way.missedAfter !== undefined && !/^(?:405|429|503)$/.test(status ?? ''),
    ) &&
    isRefused &&
    isTold
  if (passed.length > 0 && isForSome) {
    const found = bySettings(missed, passed) ?? (areRead(ways, missed, passed) && { does: 'asks some' })
    if (found) return { ...found, ...by }
  }
  return { does: 'unknown', ...by }
}

/** No code on the way was out of sight, and it isn't the route that decides who is refused. */
const areRead = (ways: Outcomes, missed: Outcomes, fine: Outcomes): boolean =>
  ways.every(({ how, way }) => how !== 'open' && !way.isUnsure && !way.isShown && !way.isRouteUnread) &&
  missed.every(({ way: { taken, ofRoute } }) => {
    const last = Math.max(...fine.map(({ way }) => parted(taken, way.taken)))
    return ofRoute[last] !== true
  })

/** Where an unknown value decides between refusal and answer, as for a wrong password, no sign-in is missing. */
const isDecidedByMissing = (missed: Outcomes, fine: Outcomes): boolean =>
  missed.some((one) =>
    fine.every((other) => parted(one.way.taken, other.way.taken) < (one.way.missedAfter ?? 0)),
  )

/**
 * The first execution path answers 401 or 403, and reversing any of its decisions still ends with an error:
 * `catch (error) { return error instanceof Unavailable ? response.status(503) : … }`
 */
const isTriedOut = (ways: Outcomes): boolean =>
  isRefusal(ways[0]!.status) &&
  ways.every(({ how }) => how === 'refused') &&
  ways[0]!.way.taken.every((decision, at) => ways.some(({ way }) => way.taken[at] === !decision))

/** Some paths weren't tried, but of many none led to an answer, and on some of them a credential was missing. */
const isRefusedThroughout = (ways: Outcomes): boolean =>
  ways.length >= 16 &&
  ways.some(({ status, way }) => status === '401' && way.missedAfter !== undefined && way.looked.length > 0)

/** Whatever was decided since a credential was missing, the request gets no further. */
const isSettled = ({ way: { missedAfter, taken } }: Outcome, ways: Outcomes): boolean =>
  missedAfter !== undefined &&
  taken
    .slice(missedAfter)
    .every((decision, index) =>
      ways.some(
        ({ way }) =>
          parted(way.taken, taken) === missedAfter + index && way.taken[missedAfter + index] === !decision,
      ),
    )

/** The handler has looked for credentials and answered 401, and what has decided in between can't be told. */
const isVain = ({ status, isReached, way }: Outcome): boolean =>
  isReached &&
  status === '401' &&
  !way.isSigningIn &&
  way.looked.length > way.lookedBefore &&
  way.missedAfter === undefined

/** `directory.handle(request.headers.get('Authorization'))`: whoever gets it may refuse the request. */
const readsKey = ({ way }: Outcome): boolean =>
  way.isKeyShown &&
  !way.isSigningIn &&
  way.looked.slice(way.lookedBefore).some(({ place, name }) => place === 'header' && isKeyHeader.test(name))

function saysWords(value: Outcome['value']): boolean {
  const said = value?.is === 'object' ? value.members.get('said') : value
  return said?.is === 'plain' && typeof said.value === 'string'
}

/** `if (request.headers.authorization !== key) return 'Which key?'`: with status 200, that may be a refusal. */
const lacksKey = ({ way, value }: Outcome): boolean =>
  way.missedAfter !== undefined &&
  saysWords(value) &&
  !way.isSigningIn &&
  way.looked.slice(way.lookedBefore).some(({ place, name }) => place === 'header' && isKeyHeader.test(name))

/** Middleware answers with status 200 that a request lacks credentials: `{ code: 401, msg: 'Login required' }` */
const isTurnedAway = ({ how, way }: Outcome): boolean =>
  how === 'answered' && way.missedAfter !== undefined && !way.isSigningIn

const isRefusedForWho = ({ how, status, way }: Outcome): boolean =>
  how === 'refused' && isRefusal(status) && way.isForWho

/** Middleware has refused a request, and not because of its address, such as `if (isBanned(request.ip)) …` */
const isKept = ({ status, isReached, way }: Outcome): boolean =>
  !isReached &&
  !way.isSigningIn &&
  isRefusal(status) &&
  (way.looked.length > 0 || way.isShown || way.isUnsure || way.missedAfter !== undefined)

/** Some execution paths answer, while unreadable code or an unknown value may refuse the request. */
export function isUntold(ways: Outcomes): boolean {
  const answered = ways.filter(({ how, isReached }) => how === 'answered' && isReached)
  return answered.length > 0 && (ways.some(isKept) || answered.some(({ way }) => way.isUnsure))
}
