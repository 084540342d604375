import type { Argument, Expression } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  hasHole,
  type Located,
  oneOf,
  plainTextOf,
  type Scope,
  unknown,
  type Value,
} from '../../program/values'
import { isHarmless } from '../../sign-in/names'
import { signInBy, signInIn, signInWithCookie, signInWithHeader } from '../../sign-in/sign-ins'
import { sourceOf } from '../handler-code'
import { foreignDecorator, ofVisitor } from './foreign-decorators'
import {
  isForOthers,
  isKey,
  isOwnHeader,
  isSecret,
  isSetting,
  isSwitchedOn,
  ofRequest,
  saysAnonymous,
  servesAll,
  showsWho,
} from './words'

// What values are in an anonymous request, and which tests hold there.

/**
 * What is known of a value. `missing` is a credential or a user that isn't there, `anonymous` an object that stands for one.
 * `vain` is what code that isn't here makes of these: nothing, or an error.
 */
export type Fact =
  | 'nothing'
  | 'there'
  | 'missing'
  | 'anonymous'
  | 'vain'
  | 'request'
  | 'scope'
  | 'headers'
  | 'cookies'
  | 'session'
  | 'query'
  | 'state'
  | undefined

export type Facts = ReadonlyMap<string, Fact>

/** What becomes of an anonymous request in a function. */
export interface Outcome {
  /** It is refused for want of a sign-in. */
  refuses?: 'always' | 'sometimes'
  /** Some requests are not authorized there, for a reason that can't be read. */
  mayRefuse?: true
  /** What the function gives back to it. */
  gives?: Fact
  /** What it looks at to know who sends the request. */
  by?: SignIn
  /** Packages that got the request, or a credential: they may have refused it. */
  askedOf: readonly string[]
}

export interface End {
  does: 'refuses' | 'gives' | 'fails' | 'may refuse'
  fact?: Fact
  /** It ends within `except`. */
  isCaught: boolean
}

/** A function that is being followed. */
export interface Place {
  tracer: Tracing
  one: Located<'function'>
  given: Facts
  scope: Scope
  facts: Map<string, Fact>
  /** What names were given: an error may be made long before it is raised. */
  made: Map<string, Expression>
  ends: End[]
  by: SignIn | undefined
  askedOf: Set<string>
  /** What becomes of the request in a function that is called. */
  enter(one: Located<'function'>, given: Facts): Outcome
  /** It has looked for a credential. */
  hasAsked: boolean
  /** An earlier test has handled signed-in users. */
  isApart: boolean
  /** The last test looked at who sends the request. */
  isOfUser: boolean
  isCaught: boolean
  /** A function that was called has refused the request. */
  isOver: boolean
}

/** Where it is a package that reads a token, the file around it speaks of one. */
export function byOfFile({ tracer, one }: Place): SignIn | undefined {
  const own = sourceOf(tracer, one)
  const file = () => tracer.program.excerpt(one.scope.module.path, 1, Number.POSITIVE_INFINITY)
  const found = signInIn(own) ?? (/\bsession\b|\bg\.user\b/.test(own) ? ofVisitor : signInIn(file()))
  return found === ofVisitor || found?.scheme.type === 'http' ? found : undefined
}

export const nothing: Value = { is: 'constant', value: null, isSure: true }
export const isNothing = (fact: Fact) => fact === 'nothing' || fact === 'missing' || fact === 'vain'
export const isOfUser = (fact: Fact) => fact === 'missing' || fact === 'vain' || fact === 'anonymous'

/** What the tracer knows of an expression; variables are evaluated only when they are read. */
export function knownOf(place: Place, one: Expression): Value {
  fillIn(place, one)
  return place.tracer.evaluate(one, place.scope)
}

function fillIn(place: Place, one: Expression): void {
  const { made, facts, scope } = place
  if (made.size === 0) return
  for (const [, name = ''] of JSON.stringify(one).matchAll(/"is":"name","name":"(\w+)"/g)) {
    const value = facts.get(name) ? undefined : made.get(name)
    if (!value || scope.names.get(name) !== unknown) continue
    scope.names.set(name, { is: 'unknown' })
    scope.names.set(name, knownOf(place, value))
  }
}

/** Whether a literal is truthy. */
export const plainFact = (one: Expression): Fact =>
  one.is === 'text' || one.is === 'constant' ? (one.value ? 'there' : 'nothing') : undefined

/** Whether a test holds in an anonymous request; undefined when only the running program knows. */
export function holdsFor(place: Place, when: Expression): boolean | undefined {
  if (when.is === 'not') {
    const holds = holdsFor(place, when.of)
    return holds === undefined ? undefined : !holds
  }
  if (when.is === 'choice' && when.holds) {
    const enough = when.holds === 'any'
    let isOpen = false
    for (const part of when.of) {
      const holds = holdsFor(place, part)
      if (holds === enough) return enough
      isOpen ||= holds === undefined
    }
    return isOpen ? undefined : !enough
  }
  if (when.is === 'same') {
    const [left, right] = [when.left, when.right].map((one) => factOf(place, one))
    const isSame = agree(left, right)
    noteAsked(place, isOfUser(left) || isOfUser(right))
    if (isSame !== undefined) return isSame !== Boolean(when.not)
    // `if config.anonymous_browsing == 1:`
    const isOn = isSetting(when.left) && right === 'there' ? isSet(place, when.left) : undefined
    if (isOn !== undefined) return isOn !== Boolean(when.not)
  }
  if (when.is === 'other' && when.parts.length === 1) return holdsFor(place, when.parts[0]!)
  // `if role not in roles:`
  if (when.is === 'other' && when.isIn && isOfUser(factOf(place, when.parts[0]!))) {
    noteAsked(place, true)
    return false
  }
  const fact = when.is === 'same' ? undefined : factOf(place, when)
  noteAsked(place, isOfUser(fact))
  if (fact) return !isNothing(fact)
  fillIn(place, when)
  return place.tracer.holds(when, place.scope) ?? (isSetting(when) ? isSet(place, when) : undefined)
}

function noteAsked(place: Place, isAboutUser: boolean): void {
  place.isOfUser ||= isAboutUser
  place.hasAsked ||= isAboutUser
}

/** The default of a setting. */
function isSet(place: Place, when: Expression): boolean | undefined {
  const value = oneOf(knownOf(place, when))
  if (value.is === 'constant') return Boolean(value.value)
  if (value.is === 'text' && !hasHole(value.text)) return value.text !== ''
  return isSwitchedOn(when)
}

/** `token is None`, `token != SECRET`: a missing value equals no other. */
function agree(left: Fact, right: Fact): boolean | undefined {
  const [one, other] = isNothing(left) ? [left, right] : [right, left]
  if (!isNothing(one)) return undefined
  if (isNothing(other)) return true
  return other === undefined && one === 'nothing' ? undefined : false
}

/** What an expression is in an anonymous request. */
export function factOf(place: Place, one: Expression): Fact {
  const { facts } = place
  switch (one.is) {
    case 'text':
    case 'constant':
      return plainFact(one)
    case 'name':
      if (facts.has(one.name)) return facts.get(one.name)
      // The user of the request, whichever library provides it.
      if (one.name === 'current_user') return anonymousVisitor(place)
      return factOfValue(place, knownOf(place, one))
    case 'member':
      // `self.request`
      if (one.name === 'request' && one.of.is === 'name' && one.of.name === place.one.code.receiver?.name)
        return 'request'
      return (
        memberOf(place, factOf(place, one.of), one.name) ??
        (isPlain(one) ? factOfValue(place, knownOf(place, one)) : undefined)
      )
    case 'item':
      return givenBy(place, one.of, one.at) ?? itemOf(place, factOf(place, one.of), one.at)
    case 'call':
      return called(place, one)
    case 'called': {
      const fact = factOf(place, one.of)
      facts.set(one.name, fact)
      return fact
    }
    case 'choice': {
      if (one.holds) {
        // `a or b` gives the first that is something, `a and b` the first that is nothing.
        const found: Fact[] = []
        for (const part of one.of) {
          const fact = factOf(place, part)
          if (!fact || isNothing(fact) === (one.holds === 'all')) return fact
          found.push(fact)
        }
        return found.at(-1) === 'nothing' && found.some(isOfUser) ? 'missing' : found.at(-1)
      }
      place.isOfUser = false
      const holds = one.when && holdsFor(place, one.when)
      const fact = holds === undefined ? undefined : factOf(place, one.of[holds ? 0 : 1]!)
      return fact === 'nothing' && place.isOfUser ? 'missing' : fact
    }
    case 'not':
    case 'same': {
      const holds = holdsFor(place, one)
      return holds === undefined ? undefined : holds ? 'there' : place.hasAsked ? 'missing' : 'nothing'
    }
    case 'list':
      return one.items.length === 0 ? 'nothing' : undefined
    case 'object':
      return one.entries.length === 0 ? 'nothing' : undefined
    case 'block':
      // `[role for role in roles if role in known]`
      return mentionsUser(place, one) ? 'vain' : undefined
    default:
      return undefined
  }
}

/** Notes that the code looks for who sends the request, and finds nothing. */
function asked(place: Place, by?: SignIn): 'missing' {
  place.hasAsked = true
  place.by ??= by
  return 'missing'
}

function anonymousVisitor(place: Place): 'anonymous' {
  place.by ??= ofVisitor
  return 'anonymous'
}

/** `current_user`, `flask.session`: what a package keeps for each request. */
function factOfValue(place: Place, value: Value): Fact {
  const one = oneOf(value)
  if (one.is === 'constant') return one.isSure ? plainFact(one) : undefined
  if (one.is !== 'outside') return undefined
  const [, name = ''] =
    /^(?:flask|quart|flask_login|flask_security|flask_jwt_extended)\.(\w+)$/.exec(one.path) ?? []
  if (name === 'request' || one.path === 'request') return 'request'
  if (name === 'current_user') return anonymousVisitor(place)
  return name === 'session' ? 'session' : name === 'g' ? 'state' : undefined
}

/** `users.current`, `super().dispatch` */
const isPlain = (one: Expression): boolean =>
  one.is === 'name' ||
  (one.is === 'member' && isPlain(one.of)) ||
  (one.is === 'call' && one.to.is === 'name' && one.to.name === 'super')

function memberOf(place: Place, of: Fact, name: string): Fact {
  if (of === 'request') {
    if (ofRequest.user.test(name)) return 'anonymous'
    if (ofRequest.none.test(name)) return asked(place)
    for (const part of ['headers', 'cookies', 'session', 'query', 'state'] as const)
      if (ofRequest[part].test(name)) return part
    return showsWho(name) ? asked(place) : undefined
  }
  if (of === 'state') return showsWho(name) ? asked(place) : undefined
  if (of === 'anonymous') return saysAnonymous.test(name) ? 'there' : asked(place)
  return of === 'missing' || of === 'vain' ? of : undefined
}

/** `kwargs.get('request')` */
function givenBy({ one, given, tracer, scope }: Place, of: Expression, at: Expression | undefined): Fact {
  const isRest = (name: string) =>
    one.code.parameters.some((own) => own.rest === 'named' && own.name === name)
  const name = of.is === 'name' && isRest(of.name) && at ? plainTextOf(tracer.evaluate(at, scope)) : undefined
  return name ? given.get(name) : undefined
}

/** `request.headers['Authorization']`, `session.get('user_id')` */
function itemOf(place: Place, of: Fact, at: Expression | undefined): Fact {
  if (of === 'missing' || of === 'vain') return of
  if (!at || !of || !holdsParts.test(of)) return undefined
  const name = plainTextOf(knownOf(place, at)) ?? ''
  if (of === 'query') {
    const by: SignIn = { name: 'apiKey', scheme: { type: 'apiKey', in: 'query', name } }
    return isKey.test(name) ? asked(place, by) : undefined
  }
  const key = name.replace(/^HTTP_/, '').replaceAll('_', '-')
  if (of === 'headers' && name) return isOwnHeader(key) ? asked(place, headerOf(place, key)) : undefined
  // An anonymous session holds no data of a user.
  if (of === 'session') return isForOthers.test(name) ? undefined : asked(place, ofVisitor)
  if (!showsWho(name || JSON.stringify(at))) return undefined
  return asked(place, of === 'cookies' && name ? signInWithCookie(name) : undefined)
}

const holdsParts = /^(?:headers|cookies|session|state|query)$/

/** The scheme of `Authorization` is found in the code around it. */
function headerOf(place: Place, name: string): SignIn | undefined {
  const isAuthorization = /^authorization$/i.test(name)
  if (!isAuthorization && isSecret.test(name)) return signInWithHeader(name)
  const how = signInIn(sourceOf(place.tracer, place.one))
  const found = how?.scheme.type === 'http' ? how : byOfFile(place)
  return found ?? (isAuthorization ? signInWithHeader('Authorization') : undefined)
}

export const nameOfCall = (one: Expression): string =>
  one.is === 'call' && (one.to.is === 'name' || one.to.is === 'member') ? one.to.name : ''

/** These look something up by its name. */
const looksUp = /^(?:get|pop|has|getlist|get_all|setdefault|get_signed_cookie)$/
/** Middleware hands a request on with these. */
const handsOn = /^(?:dispatch|call_next|get_response|app|__call__)$/
/** These functions refuse a request without a token. */
const demandsToken = /^(?:verify_jwt_in_request|jwt_required|fresh_jwt_required|jwt_refresh_token_required)$/
const readsToken = /^(?:get_jwt(?:_identity|_claims)?|get_current_user|current_identity|get_raw_jwt)$/

function called(place: Place, one: Extract<Expression, { is: 'call' }>): Fact {
  const name = nameOfCall(one)
  const of = one.to.is === 'member' ? factOf(place, one.to.of) : undefined
  const given = one.args.map(({ value }) => factOf(place, value))
  const [first] = given
  if (looksUp.test(name) && of && of !== 'request') return itemOf(place, of, one.args[0]?.value)
  if (looksUp.test(name) && one.to.is === 'member') {
    const handed = givenBy(place, one.to.of, one.args[0]?.value)
    if (handed) return handed
  }
  // `Request(scope)`
  if (
    /^(?:Request|HTTPConnection|Headers)$/.test(name) &&
    [...given, ...place.facts.values()].includes('scope')
  )
    return name === 'Headers' ? 'headers' : 'request'
  if (of === 'anonymous' || of === 'missing' || of === 'vain') return memberOf(place, of, name)
  if (/^(?:bool|str|int|len|list|dict)$/.test(name) && one.to.is === 'name') return first
  if (name === 'getattr' || name === 'hasattr') {
    const member = one.args[1] && plainTextOf(knownOf(place, one.args[1].value))
    return member ? memberOf(place, first, member) : undefined
  }
  if (name === 'isinstance' && isOfUser(first))
    return first === 'anonymous' && /anonym/i.test(JSON.stringify(one.args[1])) ? 'there' : 'missing'
  const value = isPlain(one.to) ? calledIn(place, oneOf(knownOf(place, one.to))) : unknown
  if (value.is === 'function') return answered(place, value, argumentsOf(place, value, one.args, given))
  if (demandsToken.test(name) && !/"optional"[^}]*"value":true/.test(JSON.stringify(one.args))) {
    return refused(place, signInBy('bearerAuth'))
  }
  if (readsToken.test(name) && value.is === 'outside') return asked(place, signInBy('bearerAuth'))
  // `if not has_required_scope(request, scopes)`: it holds if no scope is required.
  if (name === 'has_required_scope') {
    const scopes = one.args[1] && oneOf(knownOf(place, one.args[1].value))
    return scopes?.is === 'list' && scopes.items.length === 0 && !scopes.open ? 'there' : asked(place)
  }
  // `return login_required(view)(*args)`
  const around = one.to.is === 'call' ? oneOf(knownOf(place, one.to)) : unknown
  const guard = around.is === 'function' && around.within ? foreignDecorator(around.within) : undefined
  if (guard?.does === 'asks') return refused(place, guard.by)
  if (around.is === 'function' && !around.within) return answered(place, around, place.given)
  if (handsOn.test(name)) return passed(place)
  // `KeyChecker(key)` creates an object, even if `key` is missing.
  if (value.is === 'type') return undefined
  // `sso.check(request)` finds nothing, or refuses the request itself.
  const isOfNothing = given.some(isOfUser) || mentionsUser(place, one)
  const path = value.is === 'outside' ? value.path : name
  if (!isOfNothing && !given.includes('request')) return undefined
  const isForAll = servesAll.test(path) || isHarmless(path)
  if (!isForAll) place.askedOf.add(path)
  return isOfNothing || !isForAll ? 'vain' : undefined
}

/** After the next handler has run, middleware refuses nothing. */
function passed(place: Place): 'there' {
  place.ends.push({ does: 'gives', fact: 'there', isCaught: place.isCaught })
  place.isOver = true
  return 'there'
}

function refused(place: Place, by: SignIn | undefined): undefined {
  asked(place, by)
  place.ends.push({ does: 'refuses', isCaught: place.isCaught })
  place.isOver = true
}

/** `check = KeyChecker(key)` may be called like a function. */
function calledIn({ tracer, scope }: Place, one: Value): Value {
  if (one.is !== 'object' && one.is !== 'instance') return one
  const own = oneOf(tracer.member(one, '__call__', scope.module))
  return own.is === 'function' ? { ...own, self: one } : one
}

/** `db.get(User, id=user_id)`, where there is no such id */
const mentionsUser = ({ facts }: Place, one: Expression): boolean => {
  const said = JSON.stringify(one)
  return [...facts].some(
    ([name, fact]) => (fact === 'missing' || fact === 'vain') && said.includes(`"name":"${name}"`),
  )
}

/** What a function of the program is called with; `**kwargs` hands on all that was given here. */
function argumentsOf(
  place: Place,
  { code }: Located<'function'>,
  args: readonly Argument[],
  facts: readonly Fact[],
): Facts {
  const given = new Map(args.some(({ spread }) => spread) ? place.given : [])
  args.forEach(({ name, spread }, at) => {
    const parameter = name ?? code.parameters[at]?.name
    if (parameter && !spread && facts[at]) given.set(parameter, facts[at])
  })
  return given
}

/** The outcome of a called function counts for its caller, too. */
function answered(place: Place, one: Located<'function'>, given: Facts): Fact {
  const found = place.enter(one, given)
  place.by ??= found.by
  for (const name of found.askedOf) place.askedOf.add(name)
  if (found.refuses) {
    place.hasAsked = true
    place.ends.push({ does: 'refuses', isCaught: place.isCaught })
  }
  if (found.mayRefuse) place.ends.push({ does: 'may refuse', isCaught: place.isCaught })
  place.isOver = found.refuses === 'always'
  if (found.gives === 'missing') place.hasAsked = true
  return found.gives
}
