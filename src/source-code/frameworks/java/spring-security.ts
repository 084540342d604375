import type { TypeCode } from '../../code'
import type { SignIn } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  holes,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { withoutDoubles } from '../../sign-in/guards'
import { signsInThere } from '../../sign-in/names'
import { signInBy, signInIn, signInWithCookie, strongest } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import { type Marked, Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { credentialsIn, sourceWithNames } from './credentials'
import { annotated, filteredAt, metAt } from './filter-outcomes'
import { areFilteredElsewhere } from './filters'
import { gatewayBefore, placeBehind } from './gateways'
import { areUnplaced, guardIn, interceptedAt, sourceOf, tellsSaToken } from './guards'
import { mayAskItself, noteOwnSignIn } from './handler-guard'
import { goTogether, moduleAround, onceAround, startsItself } from './modules'
import { fits } from './path-patterns'
import { type Chain, chainsOf, isAll, type Rule } from './security-chains'
import { chainsInFiles } from './security-files'
import { settingNamed, withSettings } from './settings'
import { noteWay, sessionCookie, signInOf } from './sign-in'

// Who may ask for what stands in one place in Spring: a chain of rules, of which the first that fits holds.

/** `@ConditionalOnProperty("shop.oauth.enabled")`, where the program's own settings say `false`, or nothing */
function isSwitchedOff(tracer: Tracing, marked: Marked, module: Module): boolean {
  const marks = new Marks(tracer, module)
  return marks.all(marked, 'ConditionalOnProperty').some((mark) => {
    const prefix = marks.named(mark, 'prefix')
    const name = [prefix && plainTextOf(prefix), marks.text(mark, 'name', 'value')].filter(Boolean).join('.')
    const setting = settingNamed(tracer.program, name, module.path)
    if (setting === undefined) return oneOf(marks.named(mark, 'matchIfMissing')) === unknown
    const said = withSettings(tracer.program, setting, module.path).toLowerCase()
    const wanted = plainTextOf(marks.named(mark, 'havingValue'))
    return wanted ? said !== wanted.toLowerCase() : said === 'false'
  })
}

const takesRules = /^(?:(?:Server)?Http|Web)Security$/

export function readSecurity(tracer: Tracing, type: TypeCode, module: Module): void {
  if (isSwitchedOff(tracer, type, module)) return
  noteUsualRules(tracer, type, module)
  for (const code of type.methods) {
    const names = [code.returns, ...code.parameters.map((one) => one.type)]
    const isCustomizer = names[0]?.is === 'named' && names[0].name === 'WebSecurityCustomizer'
    const isChain = names.slice(1).some((one) => one?.is === 'named' && takesRules.test(one.name))
    if ((!isChain && !isCustomizer) || isSwitchedOff(tracer, code, module)) continue
    const chain: Chain = { file: module.path, rules: [], ways: [] }
    chainNow.set(tracer, chain)
    const made = tracer.call(methodOf(code, type, module), [], module)
    // `return web -> web.ignoring().requestMatchers("/ping")`
    if (isCustomizer) tracer.call(made, [outside('WebSecurity')], module)
    chainNow.set(tracer, undefined)
    if (chain.isStateless || buildsOn(type, 'ResourceServerConfigurerAdapter'))
      chain.ways = chain.ways.filter(({ name }) => name !== 'cookieAuth')
    const way = chain.ways.length === 0 && signInAbove(tracer, type, module)
    if (way) chain.ways.push(way)
    if (chain.rules.length === 0 || (speaksForAll(chain) && !chain.scope))
      for (const way of chain.ways) noteWay(tracer, module.path, way)
    if (chain.rules.length === 0) continue
    const isWhole =
      (names[0]?.is === 'named' && /^Security(?:Web)?FilterChain$/.test(names[0].name)) ||
      buildsOn(type, 'WebSecurityConfigurerAdapter')
    if (isWhole) noteForgery(tracer, chain, type, module)
    chainsOf(tracer).push(chain)
    // If the chain names no way to sign in, its file may do so: `new BearerTokenExtractor()`.
    const said =
      chain.ways.length === 0 && signInIn(tracer.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY))
    if (said) chain.ways.push(said)
  }
}

/** `http.csrf().disable()`, `http.csrf(csrf -> csrf.disable())`, `http.csrf(CsrfConfigurer::disable)` */
const disablesForgery =
  /\bcsrf\(\s*(?:\)\s*\.\s*disable\(|[\w.<>]+::disable\b|\(?\w+\)?\s*->[^;]*?\bdisable\()/i

/** Unless a program says otherwise, whoever changes something has to send the token that its session has. */
function noteForgery(tracer: Tracing, chain: Chain, type: TypeCode, module: Module): void {
  const source = sourceOf(tracer, module, type).replace(/\/\/.*$|\/\*[\s\S]*?\*\//gm, '')
  if (disablesForgery.test(source) || /\.(?:apply|with)\(/.test(source)) return
  // Which requests a matcher of the program's own means is out of sight.
  const isForSome = source.includes('CsrfProtectionMatcher')
  chain.forgery = { spared: [], header: 'X-CSRF-TOKEN', ...chain.forgery, isForSome }
}

const buildsOn = ({ bases }: TypeCode, name: string): boolean =>
  bases.some((base) => base.is === 'named' && base.name === name)

/** A server of resources without rules of its own asks everybody for a token. */
function noteUsualRules(tracer: Tracing, type: TypeCode, module: Module): void {
  const hasRules = (code: TypeCode) =>
    code.methods.some(
      ({ parameters: [one] }) => one?.type?.is === 'named' && one.type.name === 'HttpSecurity',
    )
  const isNoted = type.marks.some(({ name }) => name === 'EnableResourceServer')
  const isElsewhere = tracer.program
    .building('java', 'ResourceServerConfigurerAdapter')
    .some((other) => goTogether(tracer.program, other.path, module.path))
  if (buildsOn(type, 'ResourceServerConfigurerAdapter') ? hasRules(type) : !isNoted || isElsewhere) return
  chainsOf(tracer).push({
    file: module.path,
    rules: [{ paths: [], asks: true }],
    ways: [signInBy('bearerAuth')],
  })
}

/** `class Security extends KeycloakWebSecurityConfigurerAdapter`, unless it has an extractor of its own for tokens */
function signInAbove(tracer: Tracing, type: TypeCode, module: Module): SignIn | undefined {
  if (!type.bases.some((base) => base.is === 'named' && readsTokens.test(base.name))) return undefined
  const [, own] = /\bnew\s+(\w+Extractor)\(/.exec(sourceOf(tracer, module, type)) ?? []
  const [extractor] = own ? tracer.program.defining('java', own) : []
  return extractor
    ? credentialsIn(tracer, extractor.path, sourceWithNames(tracer, extractor))
    : signInBy('bearerAuth')
}
const readsTokens = /^(?:KeycloakWebSecurity|ResourceServer)Configurer(?:Adapter)?$/

/** What XML says of it. */
export const readSecurityFiles = once((tracer: Tracing): void => {
  chainsOf(tracer).push(...chainsInFiles(tracer))
})

/** The one that is being put together. */
const chainNow = new Noted<Chain>()
const ofShiro = new Noted<Chain>()
const chainIn = ({ tracer }: Pick<Call, 'tracer'>) => chainNow.in(tracer)

/** Who may call an operation, beside what stands above its method. */
export function noteSecurity(reading: Reading): void {
  noteRules(reading)
  noteOwnSignIn(reading)
}

/** Samples beside a program show how to build on it. */
const isSample = /(?:^|\/)(?:samples?|examples?|demos?)\//

/** What filters and the rules of a program ask of it. */
function noteRules(reading: Reading): void {
  const { tracer, contract, route } = reading
  const all = chainsOf(tracer)
  const { path: file } = route.module
  const path = placeBehind(tracer, file) + reading.path
  // The rules of a gateway hold for all programs behind it.
  const chains = all.filter(
    (one) =>
      !one.file ||
      /gateway/i.test(one.file) ||
      (goTogether(tracer.program, one.file, file) && (!isSample.test(one.file) || isSample.test(file))),
  )
  // Where a program stands is no part of its rules, but what it puts before its controllers is.
  const own = [...endingsOf(path, route.path)]
  const isMeant = ({ method, paths }: Rule) =>
    (!method || method === contract.method) &&
    (paths.length === 0 || paths.some((one) => own.some((path) => fits(one, path))))
  const named = namedFilters(tracer)
  const intercepted = [...interceptedAt(reading, isMeant), ...filteredAt(reading)]
  const outcomes = intercepted.map(({ refuses }) => refuses)
  const isRefused = outcomes.includes(true) && !contract.isOpen
  // No login asks for one: the addresses that a gateway spares may stand in settings out of sight.
  if (isRefused && gatewayBefore(tracer, file) !== undefined && signsInThere.test(reading.path)) {
    contract.gaps.add('auth-unknown')
    return
  }
  const isElsewhere = areFilteredElsewhere(tracer) || areUnplaced(tracer, file)
  // Where nothing but such filters stands before a handler, it may do without a sign-in.
  const asking = intercepted.flatMap(({ some }) => some ?? [])
  const areRead = intercepted.every(({ refuses, some }) => refuses !== undefined || some)
  if (asking.length > 0 && areRead && !isRefused && !isElsewhere && chains.length === 0 && !contract.isOpen) {
    contract.isWatched = false
    if (contract.security.size === 0) contract.guards.push(...asking)
    return
  }
  const isClear = !outcomes.includes(undefined) && !isElsewhere
  const areSpared = intercepted.length > 0 && isClear && !outcomes.includes(true)
  // If an annotation opens the route, the guard that reads it lets the request pass.
  if (isClear || contract.isOpen) contract.isWatched = false
  else contract.isWatched ||= outcomes.includes(undefined)
  if (all.length > 0 && chains.length === 0 && !areSpared && !isRefused) {
    if (contract.isOpen || contract.security.size > 0) return
    // Its neighbours ask who people are. It doesn't, if it runs by itself and nothing stands before it.
    if (isClear && runsAlone(tracer, file)) noteNoGuard(reading, false)
    if (contract.guards.length === 0) contract.gaps.add('auth-unknown')
    return
  }
  const fitting = chains.filter(({ scope }) => scope?.some(isMeant))
  // One for all addresses comes last, or the others would never be asked.
  const narrow = fitting.filter(({ scope }) => scope?.some((one) => isMeant(one) && !isForAll(one)))
  // Of several, the one for the fewest addresses comes first.
  const sizes = narrow.map(({ scope }) => Math.max(...(scope ?? []).filter(isMeant).map(exactnessOf)))
  const exactest = narrow.filter((_, at) => sizes[at] === Math.max(...sizes))
  const chosen = narrow.length > 0 ? exactest : fitting
  if (chosen.some((one) => one.isIgnored)) {
    contract.isWatched = false
    contract.isOpen = true
    if (!mayAskItself(reading)) noteNoGuard(reading, true)
    return
  }
  // Which of several chains stands there may be a matter of settings.
  const general = chains.filter(({ scope }) => !scope)
  const hidden = chains.filter(({ scope }) => scope?.length === 0)
  const asked = [chosen, general, hidden].find((some) => some.length > 0) ?? []
  for (const { forgery, ways } of asked) {
    if (!forgery?.header || /^(?:GET|HEAD|OPTIONS)$/.test(contract.method) || forgery.spared.some(isMeant))
      continue
    const input = contract.header.get(forgery.header)
    input.schema = { type: 'string' }
    // A browser can't send tokens for others.
    input.required = !forgery.isForSome && !ways.some(({ name }) => name === 'bearerAuth')
  }
  const found = asked.map(({ rules }) => untilSure(rules.filter(isMeant)))
  if (found.some(areTorn) && !isRefused && !contract.isOpen) {
    const [by, ...or] = inAll(asked.map(({ ways }) => ways))
    // `if (!settings.isEnabled()) all.anyRequest().permitAll()`, before the rules that ask.
    const isAskedElse = found.every(
      (rules) => rules.at(-1)?.asks && rules.slice(0, -1).every(({ asks, maybe }) => !asks && maybe),
    )
    if (by && isAskedElse && contract.security.size === 0) contract.guards.push({ does: 'asks some', by, or })
    else contract.gaps.add('auth-unknown')
    return
  }
  const meant = found.flatMap((rules) => rules.at(-1) ?? [])
  // `"/**" = "jwt"`: that filter may let some in.
  const filters = (meant.at(-1)?.by?.split(',') ?? []).flatMap((name) => named.get(name.trim()) ?? [])
  const met = filters.flatMap((one) => metAt(reading, one, usualOfShiro))
  const isLetIn = filters.length > 0 && met.every(({ refuses }) => refuses === false)
  const isSpared = areSpared || (isLetIn && met.length > 0)
  // A rule for this address takes precedence over filters before all addresses.
  if (meant.length > 0) contract.isWatched = false
  // A rule that opens certain addresses holds, whatever filters refuse.
  const isNarrow = narrow.length > 0
  const isNamed = meant.some((one) => !one.asks && (isNarrow || !isForAll(one)))
  const isAsked = (!isLetIn && meant.some(({ asks }) => asks)) || (isRefused && !isNamed)
  // Where the filter lets all requests in, handlers mostly ask by themselves.
  const isLeft = !isAsked && !isSpared && meant.some(isForAll)
  contract.isOpen ||= (meant.length > 0 || isSpared) && !isAsked && !isLeft
  if (contract.isOnlyNoted && asked.length > 0 && !isAsked && !isLeft) {
    contract.security.clear()
    if (!contract.isOpen) contract.gaps.add('auth-unknown')
    return
  }
  const asksNobody = (isClear || isNarrow) && !mayAskItself(reading)
  if (isLeft && !contract.isOpen && !asksNobody) contract.gaps.add('auth-unknown')
  // What a guard does counts for more than the documentation above a class.
  if (contract.isOnlyNoted && areSpared && !isAsked && !mayAskItself(reading)) contract.security.clear()
  if (!isAsked && !contract.gaps.has('auth-unknown')) {
    // A guard that refuses others lets this one pass, or the standard's own annotation does.
    const isLetPass = areSpared || (contract.isOpen && isPermitted(reading))
    if (isLetPass && contract.security.size === 0 && !mayAskItself(reading) && !refusesSome(reading)) {
      contract.guards.push({ does: 'answers' })
      return
    }
    // Rules that name an address and open it are proof, also where nothing else is closed.
    const isOpened = isNamed && !isRefused
    // `/admin/** = authc` alone: Shiro lets all others pass.
    const isUnnamed = meant.length === 0 && asked.length > 0 && asked.every(({ isWhole }) => isWhole)
    const isPublic = isLeft || isOpened ? asksNobody : isClear && (asked.length === 0 || isUnnamed)
    if (isPublic && (isOpened || !contract.isOpen)) noteNoGuard(reading, chains.length > 0, isUnnamed)
    return
  }
  const isSure = isRefused || meant.every(({ asks }) => asks)
  const told = asked.flatMap((one) =>
    one.ways.length > 0 && (one.rules.some(isMeant) || speaksForAll(one)) ? [one.ways] : [],
  )
  const known = signInOf(tracer, file) ?? strongest(asked.flatMap(({ usual }) => usual ?? []))
  // Without sessions, no cookie of one tells who asks.
  const hasSessions = asked.length === 0 || asked.some((one) => !one.isStateless)
  const usual = known?.name === 'cookieAuth' && !hasSessions ? undefined : known
  const read = [...met, ...intercepted].find(({ by }) => by)?.by
  const ways = !isSure ? [] : told.length > 0 ? inAll(told) : (read ?? (usual ? [usual] : []))
  if (ways.length > 0) {
    // What its method asks for is shown as the chain before it says.
    if (usual) contract.security.delete(usual.name)
    // A guard before it notes its user in the session.
    if (read && told.length === 0) contract.security.delete('cookieAuth')
    for (const one of withoutDoubles(ways)) contract.signedInBy(one)
    contract.gaps.delete('auth-unknown')
  } else if (contract.security.size === 0) contract.gaps.add('auth-unknown')
}

/** How much of an address a rule says. */
const exactnessOf = ({ paths }: Rule): number =>
  Math.max(0, ...paths.map((path) => path.replace(/\*.*$/, '').length))

const isForAll = ({ paths }: Rule): boolean => paths.every((one) => isAll.test(one))

/** Of the rules that fit, the first holds; one that only may be there leaves the next ones a chance. */
const untilSure = (rules: Chain['rules']): Chain['rules'] => {
  const sure = rules.findIndex(({ maybe }) => !maybe)
  return sure < 0 ? rules : rules.slice(0, sure + 1)
}
/** `if (settings.isOpen()) all.anyRequest().permitAll(); else …` */
const areTorn = (rules: Chain['rules']): boolean =>
  rules.some(({ asks }) => asks !== rules[0]!.asks) || (rules.at(-1)?.maybe === true && !rules[0]!.asks)

/** Packages that may ask for a sign-in by themselves, as the build names them. */
const guards =
  /(?:keycloak|pac4j|cas-client|sureness|hsweb-authorization|(?:starter|spring|smallrye)[\w-]*jwt|[-.]sso)\b/i
/** Spring Security does so until a program has rules of its own. */
const springGuards = /(?:starter-(?:security|oauth2|sso)|security-(?:web|config|oauth2))\b/i
const isBuiltWith = (words: RegExp) =>
  onceAround(({ program }, file) =>
    [...program.settings].some(
      ([path, text]) =>
        /(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?)$/.test(path) &&
        goTogether(program, path, file) &&
        words.test(text.replace(besideNeeds, '')),
    ),
  )
/** What a build of Maven says of versions and other modules is no dependency. */
const besideNeeds = /<(modules|properties|dependencyManagement)>[\s\S]*?<\/\1>/g
const hasGuardsBesideShiro = isBuiltWith(guards)
/** Shiro's packages ask nobody until a program makes its filter, or one of them does. */
const hasShiro = onceAround(({ program }, file) =>
  [...program.paths].some(
    (path) =>
      /\.(?:java|xml|ini)$/.test(path) &&
      !isTestFile(path) &&
      goTogether(program, path, file) &&
      /\bShiroFilter|\[urls\]/.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
  ),
)
const startsShiro = isBuiltWith(/\bshiro[\w-]*starter\b/)
const hasGuards = (tracer: Tracing, file: string): boolean =>
  hasGuardsBesideShiro(tracer, file) || startsShiro(tracer, file) || hasShiro(tracer, file)
/** This one does so where an interceptor tells it to. */
const hasSaToken = isBuiltWith(/\bsa-token\b/i)
const hasSpringGuards = isBuiltWith(springGuards)

/** A program with a start of its own, which callers reach without a gateway. */
const runsAlone = (tracer: Tracing, file: string): boolean =>
  startsItself(tracer.program, moduleAround(tracer.program, file)) &&
  gatewayBefore(tracer, file) === undefined

/** The 401 of a login tells of a wrong password. */
const refusesSome = ({ contract, path }: Reading): boolean =>
  contract.replies.some(({ status }) => /^40[13]$/.test(status)) &&
  !(contract.method === 'POST' && signsInThere.test(path))

/** The standard's own annotation is proof, whatever package asks for a sign-in elsewhere. */
function isPermitted({ tracer }: Reading): boolean {
  const { method = [], type = [] } = annotated.in(tracer) ?? {}
  return [...method, ...type].some(({ name }) => name === 'PermitAll')
}

/** Notes a handler as public if it has no guard and refuses no request itself. */
function noteNoGuard(reading: Reading, hasRules: boolean, isPastShiro = false): void {
  const { tracer, contract, route } = reading
  const { path } = route.module
  if (contract.security.size > 0 || refusesSome(reading) || mayAskItself(reading)) return
  if (hasSaToken(tracer, path) && !tellsSaToken(tracer)) return
  const mayAsk = isPastShiro ? hasGuardsBesideShiro : hasGuards
  if (!mayAsk(tracer, path) && (hasRules || !hasSpringGuards(tracer, path)))
    contract.guards.push({ does: 'answers' })
}

/** How people sign in at a few addresses says nothing of the others. */
const speaksForAll = ({ rules }: Chain): boolean =>
  rules.some(({ paths }) => paths.every((one) => isAll.test(one)))

/** A profile chooses one of several chains: only what all of them accept is sure. */
const inAll = ([first = [], ...others]: readonly SignIn[][]): SignIn[] =>
  first.filter(({ name }) => others.every((ways) => ways.some((one) => one.name === name)))

/** An address, and what is left of it without its beginning, as far as that is a route's own. */
function* endingsOf(path: string, own: string): Generator<string> {
  const route = own.startsWith('/') ? own : `/${own}`
  yield route
  for (let rest = path; rest.length > route.length; rest = rest.slice(rest.indexOf('/', 1))) {
    yield rest
    if (rest.indexOf('/', 1) < 0) return
  }
}

const pathOf = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'outside' ? one.path : ''
}

/** What only the running program knows may be anything: `base + "/users/**"`. */
const patternIn = (value: Value) => textOf(value)?.replace(holes, (_, __, at) => (at === 0 ? '**' : '*'))

const isOwnMatcher = (one: Value): boolean =>
  one.is === 'object' && one.type?.type.is === 'named' && /(?:Path|Url)\w*Matcher$/.test(one.type.type.name)

/** `HttpMethod.GET`, or its name */
const methodIn = (one: Value): string | undefined =>
  one.is === 'outside'
    ? /(?:^|\bHttpMethod\.)(GET|HEAD|POST|PUT|PATCH|DELETE|OPTIONS|TRACE)$/.exec(one.path)?.[1]
    : /^(?:GET|HEAD|POST|PUT|PATCH|DELETE|OPTIONS)$/.exec(plainTextOf(one) ?? '')?.[0]

/** `EndpointRequest.toAnyEndpoint()` means what Spring itself answers. */
const isOfEndpoints = (one: Value): boolean => one.is === 'outside' && /\bEndpointRequest\./.test(one.path)

/** One that says neither a path nor a method holds for something that is out of sight. */
function ruleOf(values: readonly Value[]): Rule[] {
  if (values.some(isOfEndpoints)) return [{ paths: ['/actuator/**'] }]
  const method = values.map(methodIn).find(Boolean)
  const paths = values.flatMap((one) => (methodIn(one) ? [] : (patternIn(one) ?? [])))
  const isKnown = paths.length > 0 || (method !== undefined && values.length === 1)
  return isKnown ? [{ paths, ...(method && { method }) }] : []
}

const match: Native = ({ args, tracer, module }) => {
  // `http.requestMatchers().antMatchers("/api/**")`, `http.securityMatchers(all -> all.requestMatchers("/api/**"))`
  if (args.length === 0) return matching
  if (oneOf(args[0]).is === 'function') tracer.call(args[0]!, [matching], module)
  const values = args.flatMap((one) => (one.is === 'list' ? one.items : [one]))
  // `mvc.pattern("/users/**")`, `antMatcher(GET, "/users/**")`: each has a method of its own.
  const made = values.flatMap((one): (readonly Value[])[] =>
    one.is === 'outside' && one.args && !isOfEndpoints(one)
      ? [one.args]
      : isOwnMatcher(one)
        ? [[...membersOf(one).values()]]
        : [],
  )
  const plain = values.filter(
    (one) => isOfEndpoints(one) || (!(one.is === 'outside' && one.args) && !isOwnMatcher(one)),
  )
  const rules = [...ruleOf(plain), ...made.flatMap(ruleOf)]
  return outside('spring.matched', rules.length > 0 ? { data: rules } : {})
}

const rulesIn = (value: Value | undefined): readonly Rule[] => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'spring.matched' ? ((one.data as Rule[] | undefined) ?? []) : []
}

/** `matchers(pathMatchers(GET, "/a"), pathMatchers(POST, "/b"))` */
const matchAll: Native = (call) => {
  const rules = call.args.flatMap(rulesIn)
  return rules.length > 0 ? outside('spring.matched', { data: rules }) : match(call)
}

/** `http.securityMatcher("/api/**")` says what all rules of a chain are for; so does who adds to `matching`. */
const limit: Native = (call) => {
  const chain = chainIn(call)
  const rules = rulesIn(match(call))
  // What is out of sight leaves it empty.
  if (chain) chain.scope = [...(chain.scope ?? []), ...rules]
  return call.self
}
const matching = outside('spring.matching')

/** `web.ignoring().requestMatchers("/ping")` */
const ignore: Native = (call) => {
  const rules = rulesIn(match(call)).filter(({ paths }) => !paths.some((one) => isAll.test(one)))
  if (rules.length > 0)
    chainsOf(call.tracer).push({
      file: call.module.path,
      scope: rules,
      rules: [],
      ways: [],
      isIgnored: true,
    })
  return call.self
}

const rule =
  (asks: boolean): Native =>
  (call) => {
    const rules = rulesIn(call.self)
    for (const one of rules) {
      // One that names its addresses is meant for them, whatever it depends on.
      const maybe = !call.tracer.isCertain && one.paths.every((path) => isAll.test(path))
      chainIn(call)?.rules.push({ ...one, asks, ...(maybe && { maybe }) })
    }
    // Any address may be one of those that are out of sight.
    if (rules.length === 0 && asks) chainIn(call)?.rules.push({ paths: [], asks, maybe: true })
    return outside('spring.rules')
  }

/** `"/users/**" = "authc"`, as Shiro has it: the first that fits holds there, too. */
function shiroRule(path: string, filters: Value | undefined): Chain['rules'][number] {
  const by = plainTextOf(filters)
  return { paths: [path], asks: !/^\s*anon\b/.test(by ?? ''), ...(by && { by }) }
}

/** `factory.setFilters(Map.of("jwt", new JwtFilter()))`: they only stand where rules name them. */
const shiroFilters = once((): [Value, Module][] => [])
const namedFilters = once(
  (tracer: Tracing): Map<string, Located<'function'>> =>
    new Map(
      shiroFilters(tracer).flatMap(([all, module]) =>
        [...membersOf(all)].flatMap(([name, value]): [string, Located<'function'>][] => {
          const { filter } =
            guardIn({ tracer, module }, value, /^(?:doFilter|isAccessAllowed$|onAccessDenied$)/) ?? {}
          return filter ? [[name, filter]] : []
        }),
      ),
    ),
)

/** Shiro authenticates by session, unless a filter of the program does it otherwise. */
const usualOfShiro = signInWithCookie('JSESSIONID')

/** `/users/** = authc` below `[urls]` */
export function readShiroFiles(tracer: Tracing): void {
  for (const [file, text] of tracer.program.settings) {
    if (!file.endsWith('shiro.ini') || isTestFile(file)) continue
    const [, urls = ''] = text.split(/^\[urls\]/m)
    const rules = [...urls.matchAll(/^(\/[^\s=]*)[ \t]*=[ \t]*(\S.*)$/gm)].map(([, path, filters]) =>
      shiroRule(path!, { is: 'text', text: filters! }),
    )
    if (rules.length > 0) chainsOf(tracer).push({ file, rules, ways: [], usual: usualOfShiro })
  }
}

const isDisabled = (value: Value | undefined): boolean => {
  const one = oneOf(value)
  if (one.is === 'function') return /"disable"/.test(JSON.stringify(one.code.body))
  return one.is === 'outside' && /\bdisable$/.test(one.path)
}

const signIn =
  (way: SignIn): Native =>
  (call) => {
    if (isDisabled(call.args[0])) return call.self
    const chain = chainIn(call)
    if (!chain) noteWay(call.tracer, call.module.path, way)
    else if (!chain.ways.some(({ name }) => name === way.name)) chain.ways.push(way)
    return outside('spring.way', { data: way })
  }

/** `http.formLogin().disable()` */
const withoutWay: Native = (call) => {
  const [one, chain] = [oneOf(call.self), chainIn(call)]
  if (one.is === 'outside' && chain) chain.ways = chain.ways.filter((way) => way !== one.data)
  return undefined
}

/** How one knows people who says who they are: `SecurityContextHolder.getContext().setAuthentication(…)`. */
function readBy(tracer: Tracing, filter: Value | undefined): SignIn | undefined {
  const one = oneOf(filter)
  const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return undefined
  const source = sourceWithNames(tracer, meaning.module)
  // One that spares some addresses says nothing of how people sign in at the others.
  if (source.includes('shouldNotFilter(')) return undefined
  const way = credentialsIn(tracer, meaning.module.path, source)
  // Another class may note who it is; other headers than this may say anything.
  const isBearer = way?.name === 'bearerAuth' && /"Bearer\b/.test(source) && source.includes('getHeader(')
  return isBearer || source.includes('.setAuthentication(') ? way : undefined
}

export const springSecurity: Record<string, Native> = {
  ...each('any.requestMatchers any.antMatchers any.mvcMatchers any.pathMatchers', match),
  'any.matchers': matchAll,
  ...each('any.securityMatcher any.securityMatchers', limit),
  // `http.antMatcher("/api/**")`, or one alone
  'any.antMatcher': (call) =>
    /RequestMatcher$/.test(pathOf(call.self))
      ? outside('AntPathRequestMatcher', { args: call.args })
      : limit(call),
  'any.ignoring': () => outside('spring.ignoring'),
  ...methodsOf(['spring.ignoring'], each('requestMatchers antMatchers mvcMatchers', ignore)),
  ...methodsOf(['spring.matching'], each('requestMatchers antMatchers mvcMatchers', limit)),
  ...each('any.anyRequest any.anyExchange', () => outside('spring.matched', { data: [{ paths: [] }] })),
  ...methodsOf(['spring.matched'], {
    ...each('permitAll anonymous', rule(false)),
    ...each(
      'authenticated fullyAuthenticated hasRole hasAnyRole hasAuthority hasAnyAuthority access denyAll',
      rule(true),
    ),
  }),
  'any.setFilterChainDefinitionMap': ({ tracer, args, self, module }) => {
    const map = oneOf(args[0])
    const rules = [...membersOf(map)].map(([path, filters]) => shiroRule(path, filters))
    // `new LinkedHashMap<String, String>()` says what it may hold, and no more.
    const isWhole = map.is === 'object' && !map.open && !/^(?:either|text)$/.test(map.each?.is ?? '')
    if (rules.length > 0)
      chainsOf(tracer).push({ file: module.path, rules, ways: [], usual: usualOfShiro, isWhole })
    return self
  },
  'any.setFilters': ({ tracer, args, self, module }) => {
    if (/Shiro/.test(pathOf(self))) shiroFilters(tracer).push([args[0] ?? unknown, module])
    return self
  },
  'any.addPathDefinition': ({ tracer, args, self }) => {
    const chain: Chain = ofShiro.in(tracer) ?? {
      rules: [],
      ways: [],
      usual: usualOfShiro,
    }
    if (chain.rules.length === 0) chainsOf(tracer).push(chain)
    ofShiro.set(tracer, chain)
    chain.rules.push(shiroRule(plainTextOf(args[0]) ?? '/**', args[1]))
    return self
  },
  'spring.way.disable': withoutWay,
  // In place of the rules, a class says for each address who may ask; one that always names a role asks everybody.
  'any.withObjectPostProcessor': (call) => {
    const { program } = call.tracer
    const sources = program
      .building('java', 'FilterInvocationSecurityMetadataSource')
      .filter(({ path }) => goTogether(program, path, call.module.path))
      .map(({ path }) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    const chain = chainIn(call)
    if (sources.length === 0 || !chain) return undefined
    const asks = sources.every(
      (source) =>
        !/anonymous/i.test(source) &&
        !/\breturn\s+null\b/.test(source.replace(/[\s\S]*?\bgetAttributes\(/, '').split(/\n {4}\}/, 1)[0]!),
    )
    chain.rules = [{ paths: [], asks, ...(!asks && { maybe: true }) }]
    return call.self
  },
  // `csrf.csrfTokenRepository(CookieCsrfTokenRepository.withHttpOnlyFalse())`
  'any.csrfTokenRepository': (call) => {
    const chain = chainIn(call)
    if (chain && /\bCookie\w*CsrfTokenRepository\b/.test(pathOf(call.args[0])))
      chain.forgery = { spared: [], ...chain.forgery, header: 'X-XSRF-TOKEN' }
    return call.self
  },
  ...each('any.ignoringRequestMatchers any.ignoringAntMatchers', (call: Call) => {
    const chain = chainIn(call)
    if (chain)
      chain.forgery = {
        ...chain.forgery,
        spared: [...(chain.forgery?.spared ?? []), ...rulesIn(match(call))],
      }
    return call.self
  }),
  'any.sessionCreationPolicy': (call) => {
    const chain = chainIn(call)
    if (chain && /\bSTATELESS$/.test(pathOf(call.args[0]))) chain.isStateless = true
    return call.self
  },
  ...each('any.oauth2ResourceServer any.opaqueToken', signIn(signInBy('bearerAuth'))),
  // `class Shop extends ResourceServerConfigurerAdapter` reads tokens, whatever else is said there.
  'any.httpBasic': (call) => {
    const source = call.tracer.program.excerpt(call.module.path, 1, Number.POSITIVE_INFINITY)
    const isForTokens = /\bextends\s+ResourceServerConfigurerAdapter\b/.test(source)
    return signIn(signInBy(isForTokens ? 'bearerAuth' : 'basicAuth'))(call)
  },
  ...each('any.formLogin any.oauth2Login any.saml2Login', ((call) =>
    signIn(signInWithCookie(sessionCookie(call.tracer, call.module.path)))(call)) as Native),
  // `http.formLogin().loginPage("/login")`: whoever has to sign in gets there.
  'any.loginPage': (call) => {
    const page = textOf(call.args[0])
    if (page) chainIn(call)?.rules.unshift({ paths: [page], asks: false })
    return call.self
  },
  // `http.apply(new TokenConfigurer(tokens))`, `http.with(…)`: a class of the program goes on with the chain.
  ...each('any.apply any.with', (({ tracer, args, self, module }) => {
    const [configurer] = args
    if (!chainNow.in(tracer) || !configurer) return undefined
    for (const name of ['init', 'configure']) {
      const method = tracer.member(configurer, name, module)
      if (method.is === 'function') tracer.call(method, [outside('HttpSecurity')], module)
    }
    return self
  }) as Native),
  // A filter of the project's own that looks at tokens.
  ...each('any.addFilterBefore any.addFilterAfter any.addFilterAt any.addFilter', (call: Call) => {
    const { tracer, module, line, self, args } = call
    // Settings may ask for a second factor.
    if (!tracer.isCertain) return self
    const isBearer = /jwt|bearer/i.test(tracer.program.excerpt(module.path, line, line))
    const way = readBy(tracer, args[0]) ?? (isBearer ? signInBy('bearerAuth') : undefined)
    return way ? signIn(way)({ ...call, args: [] }) : self
  }),
}
