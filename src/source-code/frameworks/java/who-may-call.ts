import type { Parameter } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { oneOf } from '../../program/values'
import { signsInThere } from '../../sign-in/names'
import type { Reading } from '../routes'
import { resolverFor } from './argument-resolvers'
import { advisedAt } from './aspects'
import { chainedAt, needHeader, withWays } from './chains-taken'
import { constraintsOf } from './constraints'
import { askedOf, filteredAt, metAt } from './filter-outcomes'
import { areFilteredElsewhere, refuses } from './filters'
import { gatewayBefore } from './gateways'
import { areUnplaced, interceptedAt, saTokenTold } from './guards'
import { handlerGuard, optionalSignIn } from './handler-guard'
import { callsGuarded, guardOfMarks, isMarkedOpen } from './marked-access'
import { goTogether, moduleAround, onceAround, startsItself } from './modules'
import { asksItself, speaksOfUser } from './own-checks'
import { isBuiltWith, saidInCode } from './packages'
import type { Asked } from './request-matchers'
import { chainsOf, decided } from './security-chains'
import { guardOfShiro } from './shiro'
import { signInOf } from './sign-in'
import { namesUnseenGuard } from './unseen-guards'

// Who may call an operation is said by all that a request meets on its way: rules of the server, chains of Spring
// Security, filters, interceptors, annotations, and at last the handler itself.

/**
 * @param marked what annotations ask for, where a framework has rules of its own for them; one that `answers` opens the
 *   route, whatever stands before it
 */
export function noteSecurity(reading: Reading, marked = guardOfMarks(reading)): void {
  const { contract } = reading
  const {
    guards: before,
    isOpened,
    isStateless,
    isUntold,
  } = marked?.does === 'answers' ? opened : guardsBefore(reading)
  const guards = [...before, ...(marked && marked.does !== 'answers' ? [marked] : []), ...resolvedAt(reading)]
  const isAsked = guards.some(({ does }) => does === 'asks')
  // `mine(@Nullable Principal who)` says itself that there may be nobody.
  const handler = isAsked || marked?.does === 'asks some' ? undefined : guardOfHandler(reading)
  contract.isOpen = isOpened
  if (isUntold) {
    contract.guards.push(unknown)
    return
  }
  // Nobody knows what such a handler does with a stranger; what is said of its address tells more.
  const isLeft = handler?.does === 'unknown' && guards.every(({ does }) => does === 'passes')
  if (isLeft && (isOpened || signsInThere.test(reading.path))) return
  const known = knownWays(reading, guards, isStateless)
  for (const one of handler ? [...guards, handler] : guards) {
    const { does } = one
    contract.guards.push(!does.startsWith('asks') ? { does } : one.by ? one : { does, ...withWays(known) })
  }
}

/** Who has signed in once is known by that to all that come later. */
function knownWays(reading: Reading, guards: readonly Guard[], isStateless = false): SignIn[] {
  const said = guards.find(({ by }) => by)
  if (said) return [said.by!, ...(said.or ?? [])]
  const usual = signInOf(reading.tracer, reading.route.module.path)
  // Without sessions, no cookie of one tells who asks.
  const own = (isStateless && usual?.name === 'cookieAuth' ? undefined : usual) ?? handlerGuard(reading).by
  return own ? [own] : []
}

const passes: Guard = { does: 'passes' }
const unknown: Guard = { does: 'unknown' }

interface Before {
  guards: Guard[]
  /** The program says that anybody may call it. */
  isOpened: boolean
  /** It keeps no sessions there. */
  isStateless?: boolean
  /** Something out of sight looks who asks, whatever the rest says. */
  isUntold?: boolean
}

const opened: Before = { guards: [], isOpened: true }

/** All that a request meets before it gets to its handler. */
function guardsBefore(reading: Reading): Before {
  if (isMarkedOpen(reading)) return opened
  const { tracer, route } = reading
  const { path: file } = route.module
  const asked = askedOf(reading)
  const chained = chainedAt(reading)
  const rules = [guardOfServer(reading, asked), guardOfShiro(reading, asked)].flatMap((one) => one ?? [])
  const met = [...chained.met, ...filteredAt(reading), ...interceptedAt(reading), ...advisedAt(reading)]
  if (met.some(({ needsUnnamed }) => needsUnnamed)) reading.contract.gaps.add('query-unknown')
  if (chained.isUntold || hasUnreadRules(tracer, file)) return { guards: [], isOpened: false, isUntold: true }
  // A rule that names an address and opens it means it, unless a filter looks for just such addresses.
  if (chained.isOpened)
    return {
      guards: [
        ...met.filter(({ does, isForAll }) => does === 'asks' && !isForAll),
        ...chained.guards.filter(({ does, by }) => does === 'passes' && by),
      ],
      isOpened: chained.isNamed,
    }
  for (const name of keysBeside(chained.guards, met)) needHeader(reading, name)
  const isTold =
    chained.guards.length + rules.length > 0 || met.some(({ does, spares }) => does !== 'passes' || spares)
  const isHidden =
    areFilteredElsewhere(tracer) ||
    namesUnseenGuard(tracer, file) ||
    areUnplaced(tracer, file) ||
    (!isTold && mayAskUnseen(tracer, file))
  return {
    guards: [...chained.guards, ...rules, ...met, isHidden ? unknown : passes],
    isOpened: met.some(({ spares }) => spares),
    isStateless: chained.isStateless,
  }
}

/** A filter that refuses whoever lacks a key of its own wants that beside the sign-in of the chain. */
function keysBeside(chained: readonly Guard[], met: readonly Guard[]): string[] {
  const ways = chained.flatMap(({ does, by, or = [] }) => (does === 'asks' && by ? [by, ...or] : []))
  const isOther = (name: unknown) => ways.length > 0 && ways.every(({ scheme }) => scheme.name !== name)
  return met.flatMap(({ does, by, or = [] }) => {
    const { in: place, name } = by?.scheme ?? {}
    const isKey = does === 'asks' && or.length === 0 && place === 'header' && name !== 'Authorization'
    return isKey && typeof name === 'string' && isOther(name) ? [name] : []
  })
}

/** What a server asks for before any code of the program runs. */
function guardOfServer({ tracer, route }: Reading, asked: Asked): Guard | undefined {
  const own = constraintsOf(tracer).filter(({ file }) => goTogether(tracer.program, file, route.module.path))
  const rules = own.flatMap((one) => one.rules)
  return rules.length > 0 ? { does: decided({ rules, rest: 'passes' }, asked).does } : undefined
}

// ---- What can't be read

/**
 * Rules of Shiro in a module of Guice, and chains of Spring Security that a program puts together itself: whatever else
 * asks for a key, they may ask for a sign-in, or not stand before a request at all.
 */
const hasUnreadRules = saidInCode(
  /\bextends\s+ShiroWebModule\w*|\b(?:extends|new)\s+FilterChainProxy\b|\bnew\s+DefaultSecurityFilterChain\(/,
)

/** Packages that may ask for a sign-in by themselves, as the build names them. */
const asksByItself = isBuiltWith(
  /(?:keycloak|pac4j|cas-client|sureness|hsweb-authorization|(?:starter|spring)[\w-]*jwt|[-.]sso)\b/i,
)
const hasSaToken = saidInCode(/\bSa(?:Interceptor|ServletFilter|ReactorFilter)\b/)

/** A program with a start of its own, which callers reach without a gateway. */
const runsAlone = onceAround(
  (tracer, file): boolean =>
    startsItself(tracer.program, moduleAround(tracer.program, file)) &&
    gatewayBefore(tracer, file) === undefined,
)

/** Whether something out of sight may ask for a sign-in, where nothing in the program does. */
const mayAskUnseen = (tracer: Tracing, file: string): boolean =>
  asksByItself(tracer, file) ||
  (hasSaToken(tracer, file) !== undefined && !saTokenTold.in(tracer)) ||
  // Its neighbours ask who people are.
  (chainsOf(tracer).length > 0 && !runsAlone(tracer, file))

// ---- The handler

/** `list(@Caller User user)`: what fills in a parameter may refuse whoever has not signed in. */
function resolvedAt(reading: Reading): Guard[] {
  const { tracer, route } = reading
  const handler = oneOf(route.handlers.at(-1))
  if (handler.is !== 'function') return []
  const resolvers = handler.code.parameters.flatMap(
    (one) => resolverFor(tracer, route.module.path, one) ?? [],
  )
  return resolvers.flatMap(({ isOfUser, method }): Guard[] => {
    if (!isOfUser) return []
    const { path } = method.scope.module
    const met = metAt(reading, method)
    const mayRefuse = refuses.test(tracer.program.excerpt(path, method.code.line, method.code.lastLine))
    return [met.does === 'passes' && mayRefuse ? unknown : met]
  })
}

/** The 401 of a login tells of a wrong password. */
const refusesSome = ({ contract, path }: Reading): boolean =>
  contract.replies.some(({ status }) => /^40[13]$/.test(status)) &&
  !(contract.method === 'POST' && signsInThere.test(path))

/** `@Value("#{request.getAttribute('userEmail')}") String who`: something before the handler has found that out. */
const isToldWho = ({ marks }: Parameter): boolean =>
  marks.some(
    ({ name, args }) =>
      name === 'Value' &&
      /getAttribute\(\W*\w*(?:user|member|account|principal|login|token)/i.test(JSON.stringify(args)),
  )

/** What the handler does with a request that has got that far. */
function guardOfHandler(reading: Reading): Guard {
  const handler = oneOf(reading.route.handlers.at(-1))
  if (handler.is === 'function' && handler.code.parameters.some(isToldWho)) return unknown
  if ((handler.is === 'function' && asksItself(handler.code)) || callsGuarded(reading))
    return { does: 'asks' }
  const guard = speaksOfUser(reading) ? handlerGuard(reading) : undefined
  if (guard?.does === 'asks') return guard
  const optional = guard && optionalSignIn(reading)
  return optional ?? (guard?.does === 'unknown' || refusesSome(reading) ? unknown : { does: 'answers' })
}
