import type { Guard } from '../../program/contract'
import type { Way } from './way'
import type { Outcome, Outcomes } from './ways'

// Settings that decide whether an anonymous request is refused or served, told by the tests where execution paths part.

/**
 * Middleware refuses a request for its missing credentials, and only a setting lets it pass. Whatever else stands on the
 * way, and can't be read, doesn't make the route public. Where the settings have no key, nobody needs one; a switch that
 * turns the sign-in off, such as `config.isDemo`, is an exception that few installations make.
 */
export function bySettings(
  refused: Outcomes,
  fine: Outcomes,
): Pick<Guard, 'does' | 'isLeftToSettings'> | undefined {
  const kept = refused.filter(
    ({ way }) =>
      way.looked.length > way.lookedBefore &&
      (way.isForWho || fine.every((one) => parted(way.taken, one.way.taken) < (way.missedAfter ?? 0))),
  )
  const apart = fine.map(({ way }) => testsApart(way, kept))
  const areAll = (words: RegExp) =>
    apart.every((tests) =>
      tests.some(({ says, isOfRoute }) => !isOfRoute && (words.test(says) || lacksPassword(says))),
    )
  // `config.Public()`: all that the program has is open to everybody then, and few want that.
  const isSwitch = apart.every((tests) => tests.some(({ says }) => opensProgram.test(says)))
  const isLeft =
    fine.every(({ way }) => !way.isRouteUnread) &&
    apart.some((tests) => tests.length > 0 && !tests.some(({ isOfRoute }) => isOfRoute)) &&
    areAll(opensAll)
  if (!isLeft) return undefined
  return areAll(opensUsually) && !isSwitch ? { does: 'asks some', isLeftToSettings: true } : { does: 'asks' }
}

/** `authMode == auth.Disabled`, `auth.Credentials != nil`, `repository.isPublic` */
const opensAll =
  /config|setting|option|"(?:get_?)?env|environ|feature|flag|mode"|(?:en|dis)abled?|allow|requir|credential|api_?key|private|public|visib|anonymous|guest/i

/** `auth.Credentials != nil`, `repository.isPublic` */
const opensUsually = /credential|api_?key|password|secret|token|private|public|visib/i

const opensProgram = /"(?:get_?)?conf(?:ig)?"(?=.*"(?:is_?)?public")(?!.*private)/i

/** `empty($user->password)`: whoever has none signs in without it. */
const lacksPassword = (says: string) => /password/i.test(says) && !/"is":"same"|"compares"/.test(says)

/** `if (config('app.demo')) return response('Not here', 401)`, whoever sends the request. */
export const isForEverybody = ({ way }: Outcome, passed: Outcomes): boolean =>
  way.looked.length + way.signIns.length === 0 &&
  way.missedAfter === undefined &&
  !way.isShown &&
  !way.isUnsure &&
  passed.some((one) => {
    const apart = testsApart(one.way, [{ way }])
    return apart.length > 0 && apart.every(({ says }) => ofSetting.test(says) && !ofVisitors.test(says))
  })

const ofSetting = /"(?:config|settings?|(?:get_?)?env|environ\w*)"/i
const ofVisitors = /visitor|guest|public|private|anonymous|log_?in|\bauth|member/i
/** `if (request.routeIs('boats.open')) …`, `if endpoint in open_endpoints: …` */
const ofRoutes =
  /"\w*(?:endpoint|route|path|ur[il]|view|action|handler|controller|operation)s?(?:Is|Name|_name)?"/i

/** `if permission.can(): return view()`: nobody has any before signing in. */
export const isOfPermission = ({ places }: Way): boolean =>
  places.some((place) => place && /"\w*permission\w*"/i.test(wordsOf(place)))

/** Where execution paths part. */
interface Test {
  /** The words in its code. */
  says: string
  /** It hangs on the address, or on what the program says of the route. */
  isOfRoute: boolean
}

/** The code of a test, without what is done then. */
function wordsOf(place: object): string {
  const known = words.get(place)
  if (known !== undefined) return known
  const test = 'when' in place ? place.when : 'over' in place ? place.over : 'body' in place ? '' : place
  const found = JSON.stringify(test) ?? ''
  words.set(place, found)
  return found
}
const words = new WeakMap<object, string>()

/** The tests whose outcome on this execution path differs from that on all others that met them. */
const testsApart = (
  { places, taken, ofRoute }: Way,
  others: readonly Pick<Outcome, 'way'>[],
): readonly Test[] =>
  places.flatMap((place, at) => {
    if (!place) return []
    const there = others.flatMap(({ way }) => way.taken.filter((_, index) => way.places[index] === place))
    if (there.length === 0 || there.includes(taken[at]!)) return []
    const says = wordsOf(place)
    return [{ says, isOfRoute: ofRoute[at] === true || ofRoutes.test(says) }]
  })

/** The number of decisions that two execution paths share. */
export function parted(one: readonly boolean[], other: readonly boolean[]): number {
  const at = one.findIndex((decision, index) => decision !== other[index])
  return at < 0 ? one.length : at
}
