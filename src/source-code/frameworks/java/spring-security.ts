import type { FunctionCode, Type, TypeCode } from '../../code'
import type { SignIn } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  type Located,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  textOf,
  type Value,
} from '../../program/values'
import { signInBy, signInIn, signInWithHeader } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import { classOf, type Marked, Marks, methodOf } from '../marks'
import { letsPass } from './access-expressions'
import { credentialsIn, sourceWithNames } from './credentials'
import { refusingMethod, sourceOf } from './guards'
import { noteMethodSecurity } from './marked-access'
import { goTogether } from './modules'
import { allHold, type Perhaps, someHold } from './perhaps'
import {
  anyOf,
  everything,
  type Matcher,
  matched,
  matcherFor,
  matcherOf,
  ofPath,
  pathOf,
  unread,
} from './request-matchers'
import { type Chain, chainsOf, type Rule } from './security-chains'
import { settingNamed, withSettings } from './settings'
import { noteWay, signInBySession, signInByToken } from './sign-in'
import { unseenGuard } from './unseen-guards'

// Reads what code says of the chains of Spring Security: `http.authorizeHttpRequests(all -> all.anyRequest().authenticated())`.

// ---- Where chains are made

type Presence = 'there' | 'perhaps' | 'missing'

/** Nobody else sees what runs with these. */
const ofDevelopers = /^(?:dev\w*|local\w*|test\w*|mock\w*|ci|debug|demo|h2|e2e|integration\w*)$/i

function ofProfile(marks: Marks, marked: Marked): Presence[] {
  const said = marks.value(marks.find(marked, 'Profile'), 'value')
  const names = (said?.is === 'list' ? said.items : said ? [said] : []).flatMap(
    (one) => plainTextOf(one) ?? [],
  )
  if (names.length === 0) return []
  const all = names.map((one): Presence => {
    const [, not, name = ''] = /^\s*(!?)\s*([\w-]*)\s*$/.exec(one) ?? []
    return !ofDevelopers.test(name) ? 'perhaps' : not ? 'there' : 'missing'
  })
  return [all.includes('there') ? 'there' : all.includes('perhaps') ? 'perhaps' : 'missing']
}

/** `@ConditionalOnProperty("shop.oauth.enabled")`, and what the program's own settings say of that */
function ofSettings(tracer: Tracing, marks: Marks, marked: Marked, { path }: Module): Presence[] {
  return marks.all(marked, 'ConditionalOnProperty').map((mark) => {
    const prefix = marks.named(mark, 'prefix')
    const name = [prefix && plainTextOf(prefix), marks.text(mark, 'name', 'value')].filter(Boolean).join('.')
    const setting = settingNamed(tracer.program, name, path)
    const isUsual = /"value":true/.test(
      JSON.stringify(mark.args.find((one) => one.name === 'matchIfMissing') ?? ''),
    )
    if (setting === undefined) return isUsual ? 'there' : 'missing'
    const said = withSettings(tracer.program, setting, path).toLowerCase()
    const wanted = plainTextOf(marks.named(mark, 'havingValue'))
    return (wanted ? said === wanted.toLowerCase() : said !== 'false') ? 'there' : 'missing'
  })
}

/** Spring Boot's own ones about beans and classes mostly hold, and a program may have others. */
const isCondition = /^Conditional(?!On(?:Property|(?:Missing)?(?:Bean|Class)|\w*WebApplication)$)/

function presenceOf(tracer: Tracing, marked: Marked, module: Module): Presence {
  const marks = new Marks(tracer, module)
  const isUntold = marked.marks.some(({ name }) => isCondition.test(name))
  const all = [...ofProfile(marks, marked), ...ofSettings(tracer, marks, marked, module)]
  return all.includes('missing') ? 'missing' : all.includes('perhaps') || isUntold ? 'perhaps' : 'there'
}

const typeName = (one: { type?: TypeCode['bases'][number] | undefined }): string =>
  one.type?.is === 'named' ? one.type.name : ''
const isOf = (names: RegExp) => (one: Parameters<typeof typeName>[0]) => names.test(typeName(one))
const isHttp = isOf(/^(?:Server)?HttpSecurity$/)
const isWeb = isOf(/^WebSecurity$/)
const isChain = /^Security(?:Web)?FilterChain$/

const adapters = /^(?:\w*WebSecurity|ResourceServer)Configurer(?:Adapter)?$/

/** A class that builds on an adapter of the framework, with the name of that. */
function adapterAbove(tracer: Tracing, type: TypeCode, module: Module, depth = 0): string | undefined {
  for (const base of type.bases) {
    const name = typeName({ type: base })
    const of = tracer.meanings.of({ type: base, module })
    if (of.is !== 'defined' && adapters.test(name)) return name
    const found =
      of.is === 'defined' && depth < 5 ? adapterAbove(tracer, of.code, of.module, depth + 1) : undefined
    if (found) return found
  }
  return undefined
}

/** `configure(HttpSecurity http)` of a class, or the nearest above it. */
function configuring(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  takes: typeof isHttp,
): ReturnType<typeof methodOf> | undefined {
  const own = type.methods.find((one) => one.name === 'configure' && one.parameters.some(takes))
  if (own) return methodOf(own, type, module)
  for (const base of type.bases) {
    const of = tracer.meanings.of({ type: base, module })
    const found =
      of.is === 'defined' && of.code !== type ? configuring(tracer, of.code, of.module, takes) : undefined
    if (found) return found
  }
  return undefined
}

export function readSecurity(tracer: Tracing, type: TypeCode, module: Module): void {
  const ofClass = presenceOf(tracer, type, module)
  noteMethodSecurity(tracer, type, module, ofClass === 'missing')
  if (ofClass === 'missing') return
  // `@ConfigurationProperties("security") class Security { List<String> openUrls; … }`: settings may fill in its fields.
  const self = tracer.instance({ type: tracer.program.selfOf(type), module })
  for (const code of type.methods) {
    const returned = typeName({ type: code.returns })
    const presence = presenceOf(tracer, code, module)
    if (presence === 'missing') continue
    // `return web -> web.ignoring().requestMatchers("/ping")`
    if (returned === 'WebSecurityCustomizer')
      tracer.call(
        tracer.call({ ...methodOf(code, type, module), self }, [], module),
        [outside('WebSecurity')],
        module,
      )
    if (!isChain.test(returned) || !code.parameters.some(isHttp)) continue
    const isPerhaps = presence === 'perhaps' || ofClass === 'perhaps'
    addChain(tracer, module, { order: orderOf(tracer, code, module) ?? last, isPerhaps }, (chain) => {
      follow(tracer, { ...methodOf(code, type, module), self }, isHttp)
      if (chain.rules.length === 0) askHelpers(tracer, type, code, module, chain)
    })
  }
  const adapter = type.abstract ? undefined : adapterAbove(tracer, type, module)
  if (adapter) readAdapter(tracer, type, module, adapter, ofClass === 'perhaps')
  else if (type.marks.some(({ name }) => name === 'EnableResourceServer')) noteResources(tracer, module)
}

/** Parts of a program may add rules of their own: `@Bean RuleCustomizer rules() { … }` */
const customizers = once((): Located<'function'>[] => [])
export function noteCustomizers(tracer: Tracing, type: TypeCode, module: Module): void {
  for (const code of type.methods)
    if (/(?:Customizer|Configurer)$/.test(typeName({ type: code.returns })))
      customizers(tracer).push(methodOf(code, type, module))
}

/** Hands the rules on to the beans of such a type. */
function handOn(
  tracer: Tracing,
  name: string | undefined,
  method: string,
  args: Value[],
  module: Module,
): void {
  for (const bean of customizers(tracer)) {
    if (typeName({ type: bean.code.returns }) !== name) continue
    const one = tracer.call(bean, [], module)
    tracer.call(one.is === 'function' ? one : tracer.member(one, method, module), args, module)
  }
}

/** `customizers.forEach(one -> one.customize(rules))` */
const customize: Native = ({ tracer, self, args, module }) => {
  if (chainNow.in(tracer)) handOn(tracer, classOf(tracer, self)?.code.name, 'customize', args, module)
  return undefined
}

const follow = (tracer: Tracing, method: ReturnType<typeof methodOf>, takes: typeof isHttp): void => {
  const args = method.code.parameters.map(
    (one): Value => (takes(one) ? outside(typeName(one)) : { is: 'unknown' }),
  )
  tracer.call(method, args, method.scope.module)
}

/** The types that a method and its class are given, also those of a list: `List<RuleMaker> makers` */
const givenTo = (type: TypeCode, code: FunctionCode): Type[] =>
  [...code.parameters, ...type.fields].flatMap((one) =>
    one.type?.is === 'named' ? [one.type, ...one.type.of] : one.type?.is === 'list' ? [one.type.of] : [],
  )

/** `config.secure(http)`, `makers.forEach(one -> one.secure(http))`: others may say the rules of a chain. */
function askHelpers(tracer: Tracing, type: TypeCode, code: FunctionCode, module: Module, chain: Chain): void {
  const http = code.parameters.find(isHttp)?.name ?? ''
  if (!new RegExp(`\\.\\w+\\(\\s*${http}\\s*[,)]`).test(sourceOf(tracer, module, code))) return
  for (const given of givenTo(type, code)) {
    const of = tracer.meanings.of({ type: given, module })
    const promised =
      of.is === 'defined' ? of.code.methods.find((one) => one.parameters.some(isHttp)) : undefined
    if (!promised || of.is !== 'defined') continue
    handOn(tracer, of.code.name, promised.name, [httpNow], module)
    for (const other of tracer.program.building('java', of.code.name))
      for (const { code: own } of isTestFile(other.path) ? [] : other.types.values()) {
        const method = own.methods.find(({ name }) => name === promised.name)
        if (method && presenceOf(tracer, own, other) !== 'missing')
          follow(tracer, methodOf(method, own, other), isHttp)
      }
  }
  // What somebody else does with it is out of sight.
  if (chain.rules.length === 0) chain.rest = 'unknown'
}

/** `class Security extends WebSecurityConfigurerAdapter`; without rules of its own it asks for a sign-in everywhere. */
function readAdapter(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  adapter: string,
  isPerhaps: boolean,
): void {
  const web = configuring(tracer, type, module, isWeb)
  if (web) follow(tracer, web, isWeb)
  const isOfResources = adapter.startsWith('ResourceServer')
  const http = configuring(tracer, type, module, isHttp)
  const order = orderOf(tracer, type, module) ?? (isOfResources ? 3 : 100)
  const chain = addChain(tracer, module, { order, isPerhaps }, () => {
    if (http) follow(tracer, http, isHttp)
    else askAll(tracer, module, isOfResources)
  })
  const isForPages = type.marks.some(({ name }) => name === 'EnableOAuth2Sso')
  if (isForPages) chain.ways = [signInBySession(tracer, module.path)]
  if (!isOfResources && !adapter.startsWith('Keycloak')) return
  // Such a server reads tokens, whatever else is said there; an extractor of its own may look for them elsewhere.
  const [, own] = /\bnew\s+(\w+Extractor)\(/.exec(sourceOf(tracer, module, type)) ?? []
  const [extractor] = own ? tracer.program.defining('java', own) : []
  const way = extractor && credentialsIn(tracer, extractor.path, sourceWithNames(tracer, extractor))
  chain.ways = [way ?? signInBy('bearerAuth')]
  if (isOfResources) delete chain.forgery
}

/** A server of resources without rules of its own asks everybody for a token. */
function noteResources(tracer: Tracing, module: Module): void {
  const isElsewhere = tracer.program
    .building('java', 'ResourceServerConfigurerAdapter')
    .some((other) => goTogether(tracer.program, other.path, module.path))
  if (isElsewhere) return
  const chain = addChain(tracer, module, { order: 3, isPerhaps: false }, () => askAll(tracer, module, true))
  chain.ways = [signInBy('bearerAuth')]
  delete chain.forgery
}

/** Chains without a number come after all others. */
const last = 2 ** 31 - 1

/** `@Order(1)`, `@Order(Ordered.HIGHEST_PRECEDENCE + 10)` */
function orderOf(tracer: Tracing, marked: TypeCode | FunctionCode, module: Module): number | undefined {
  const marks = new Marks(tracer, module)
  const mark = marks.find(marked, 'Order')
  if (!mark) return undefined
  const said = JSON.stringify(mark.args)
  if (/"(?:HIGHEST_PRECEDENCE|MIN_VALUE)"/.test(said)) return -last
  if (/"(?:LOWEST_PRECEDENCE|MAX_VALUE|BASIC_AUTH_ORDER)"/.test(said)) return last - 1
  const number = oneOf(marks.value(mark, 'value'))
  return number.is === 'constant' && typeof number.value === 'number' ? number.value : undefined
}

/** An adapter that says nothing else asks everybody. */
function askAll(tracer: Tracing, module: Module, isOfResources: boolean): void {
  const chain = chainNow.in(tracer)
  chain?.rules.push({ for: everything, does: 'asks' })
  if (!isOfResources) chain?.ways.push(signInBySession(tracer, module.path), signInBy('basicAuth'))
}

const httpNow = outside('HttpSecurity')
/** The one that is being put together. */
const chainNow = new Noted<Chain>()

function addChain(
  tracer: Tracing,
  module: Module,
  { order, isPerhaps }: { order: number; isPerhaps: boolean },
  fill: (chain: Chain) => void,
): Chain {
  const chain: Chain = {
    file: module.path,
    for: everything,
    order,
    rules: [],
    rest: 'passes',
    ways: [],
    filters: [],
    headers: [],
    forgery: { header: 'X-CSRF-TOKEN', spared: [] },
    ...(isPerhaps && { isPerhaps }),
  }
  chainNow.set(tracer, chain)
  fill(chain)
  chainNow.set(tracer, undefined)
  if (chain.isStateless) chain.ways = chain.ways.filter(({ name }) => name !== 'cookieAuth')
  chainsOf(tracer).push(chain)
  // If the chain names no way to sign in, its file may do so: `new BearerTokenExtractor()`.
  const said =
    chain.ways.length === 0 && signInIn(tracer.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY))
  if (said) chain.ways.push(said)
  if (chain.for === everything) for (const way of chain.ways) noteWay(tracer, module.path, way)
  return chain
}

// ---- What is said of one

const matching = outside('spring.matching')
const matcher = (data: Matcher): Value => outside(matched, { data })
const matcherIn = (value: Value | undefined): Matcher => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === matched ? (one.data as Matcher) : unread
}

/** `all.requestMatchers(GET, "/cars/**")` */
const match: Native = ({ tracer, args, module }) => {
  // `http.requestMatchers().antMatchers("/api/**")`, `http.requestMatchers(all -> all.antMatchers("/api/**"))`
  const [first] = args
  const isOfChain =
    !first || (first.is === 'function' && oneOf(tracer.call(first, [matching], module)) === matching)
  return isOfChain ? matching : matcher(matcherFor(tracer, args, module))
}

/** `http.securityMatcher("/api/**")` says what all rules of a chain are for; so does who adds to `matching`. */
const limit: Native = (call) => {
  const [chain, said] = [chainNow.in(call.tracer), match(call)]
  if (chain && said !== matching)
    chain.for = chain.for === everything ? matcherIn(said) : anyOf([chain.for, matcherIn(said)])
  return call.self
}

/** `web.ignoring().requestMatchers("/ping")` */
const ignore: Native = (call) => {
  const { tracer, self, module } = call
  chainsOf(tracer).push({
    file: module.path,
    for: matcherIn(match(call)),
    order: Number.NEGATIVE_INFINITY,
    rules: [],
    rest: 'passes',
    ways: [],
    filters: [],
    headers: [],
  })
  return self
}

const decide = ({ tracer, self }: Call, does: Rule['does']): Value => {
  const one = matcherIn(self)
  // One that names its addresses is meant for them, whatever it depends on.
  const isPerhaps = !tracer.isCertain && one.exactness === 0
  chainNow.in(tracer)?.rules.push({ for: one, does, ...(isPerhaps && { isPerhaps }) })
  return outside('spring.rules')
}

/** `access("hasRole('ADMIN')")`, `access((who, what) -> new AuthorizationDecision(true))`, `access(hasScope("cars"))` */
function letsIn(call: Call, value: Value | undefined): Perhaps {
  const one = oneOf(value)
  const expression = plainTextOf(one)
  if (expression !== undefined) return letsPass(expression)
  if (one.is === 'function') return letsIn(call, call.tracer.call(one, [], call.module))
  if (one.is === 'constant') return one.value === true
  if (one.is !== 'outside') return undefined
  const name = one.path.replace(/\(\)$/, '').split('.').at(-1)!
  const args = one.args ?? []
  if (name === 'allOf') return allHold(args.map((arg) => letsIn(call, arg)))
  if (name === 'anyOf') return someHold(args.map((arg) => letsIn(call, arg)))
  if (/^has[A-Z]/.test(name)) return false
  return /^(?:AuthorizationDecision|WebExpressionAuthorizationManager)$/.test(name)
    ? letsIn(call, args[0])
    : undefined
}

/** `csrf.disable()`, `AbstractHttpConfigurer::disable` */
const isDisabled = (value: Value | undefined): boolean => {
  const one = oneOf(value)
  if (one.is === 'function') return /"disable"/.test(JSON.stringify(one.code.body))
  return one.is === 'outside' && /\bdisable$/.test(one.path)
}

/** `http.formLogin(form -> form.loginPage("/login"))`, `http.formLogin().loginPage("/login").and()` */
const part =
  (path: string, begin: (chain: Chain, call: Call) => unknown, end?: (chain: Chain) => void): Native =>
  (call) => {
    const { tracer, self, args, module } = call
    const chain = chainNow.in(tracer)
    if (!chain || isDisabled(args[0])) {
      if (chain) end?.(chain)
      return self
    }
    const one = outside(path, { data: begin(chain, call) })
    if (args[0]?.is !== 'function') return one
    tracer.call(args[0], [one], module)
    return self
  }

const forgery = 'spring.forgery'
const way = 'spring.way'

const signIn = (by: (call: Call) => SignIn): Native =>
  part(way, ({ ways }, call) => {
    const one = by(call)
    if (!ways.some(({ name }) => name === one.name)) ways.push(one)
    return one
  })

/** `http.formLogin().disable()` */
const withoutWay: Native = ({ tracer, self }) => {
  const [one, chain] = [oneOf(self), chainNow.in(tracer)]
  if (one.is === 'outside' && chain) chain.ways = chain.ways.filter((way) => way !== one.data)
  return httpNow
}

/** Something that is noted of the chain that is being put together. */
const note =
  (does: (chain: Chain, call: Call) => void): Native =>
  (call) => {
    const chain = chainNow.in(call.tracer)
    if (chain) does(chain, call)
    return call.self
  }

/** How one knows people who says who they are: `SecurityContextHolder.getContext().setAuthentication(…)`. */
function readBy(tracer: Tracing, filter: Value | undefined): SignIn | undefined {
  const named = oneOf(filter)
  if (named.is === 'outside' && named.path === headerFilter) return signInWithHeader(headerNamed(named))
  const type = classOf(tracer, filter)
  if (!type) return undefined
  const source = sourceWithNames(tracer, type.module)
  // One that spares some addresses says nothing of how people sign in at the others.
  if (source.includes('shouldNotFilter(')) return undefined
  // `class ShopFilter extends AbstractPreAuthenticatedProcessingFilter`: what it reads is all that it goes by.
  const asked = /\bextends\s+AbstractPreAuthenticatedProcessingFilter\b/.test(source)
    ? new Set([...source.matchAll(/\bgetHeader\(\s*([^\s)]*)/g)].map(([, name]) => name))
    : undefined
  const [, header] = asked?.size === 1 ? (/^"([\w-]+)"$/.exec([...asked][0]!) ?? []) : []
  if (header && !/^authori[sz]ation$/i.test(header)) return signInWithHeader(header)
  const way = credentialsIn(tracer, type.module.path, source)
  // Another class may note who it is; other headers than this may say anything.
  const isBearer = way?.name === 'bearerAuth' && /"Bearer\b/.test(source) && source.includes('getHeader(')
  return isBearer || source.includes('.setAuthentication(') ? way : undefined
}

/** A gateway or a proxy has signed people in, and says in this header who they are. */
const headerFilter = 'RequestHeaderAuthenticationFilter'
const headerNamed = ({ data }: Located<'outside'>): string => (data as { name: string }).name

/** Filters of well-known packages, with the header in which another program shows that it may ask. */
const headersWanted: Record<string, string> = {
  'uk.gov.hmcts.reform.authorisation.filters.ServiceAuthFilter': 'ServiceAuthorization',
}

/** A filter of the project's own may look for credentials, and refuse requests by itself. */
const addFilter = note((chain, call) => {
  const { tracer, module, line, args } = call
  // Settings may ask for a second factor.
  if (!tracer.isCertain) return
  // The second argument only says where it stands.
  const isBearer = /\baddFilter\w*\([^,]*(?:jwt|bearer)/i.test(
    tracer.program.excerpt(module.path, line, line),
  )
  const by = readBy(tracer, args[0]) ?? (isBearer ? signInBy('bearerAuth') : undefined)
  const unseen = by ? undefined : unseenGuard(args[0], module)
  const header = unseen && headersWanted[unseen]
  if (header) chain.headers.push(header)
  else if (unseen) chain.isUntold = true
  if (by && !chain.ways.some(({ name }) => name === by.name)) chain.ways.push(by)
  // Spring Boot puts a component before all addresses, too.
  const isComponent = classOf(tracer, args[0])?.code.marks.some(({ name }) =>
    /^(?:Component|Service)$/.test(name),
  )
  const filter = isComponent ? undefined : refusingMethod(call, args[0], /^doFilter/)
  if (filter) chain.filters.push(filter)
})

/** `context.getBean("identityFilter", IdentityFilter.class)`, `injector.getInstance(TokenFilter.class)` */
const partNamed: Native = ({ tracer, args }) => {
  const said = oneOf(args.at(-1))
  if (said.is === 'type')
    return tracer.instance({ type: tracer.program.selfOf(said.code), module: said.module })
  const typed = said.is === 'outside' && said.path === 'type' ? said.types?.[0] : undefined
  return typed && tracer.instance(typed)
}

/** `http.apply(new TokenConfigurer(tokens))`, `http.with(…)`: a class of the program goes on with the chain. */
const goOnWith = note((_, { tracer, args: [configurer], module }) => {
  for (const name of configurer ? ['init', 'configure'] : []) {
    const method = tracer.member(configurer!, name, module)
    if (method.is === 'function') tracer.call(method, [httpNow], module)
  }
})

/** In place of the rules, a class says for each address who may ask; one that always names a role asks everybody. */
const askSource = note((chain, { tracer: { program }, module }) => {
  const sources = program
    .building('java', 'FilterInvocationSecurityMetadataSource')
    .filter(({ path }) => goTogether(program, path, module.path))
    .map(({ path }) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  if (sources.length === 0) return
  const asks = sources.every(
    (source) =>
      !/anonymous/i.test(source) &&
      !/\breturn\s+null\b/.test(source.replace(/[\s\S]*?\bgetAttributes\(/, '').split(/\n {4}\}/, 1)[0]!),
  )
  chain.rules = [{ for: everything, does: asks ? 'asks' : 'unknown' }]
})

const decisions: Record<string, Native> = {
  ...each('permitAll anonymous', (call: Call) => decide(call, 'passes')),
  ...each(
    'authenticated fullyAuthenticated rememberMe hasRole hasAnyRole hasAllRoles hasAuthority hasAnyAuthority hasAllAuthorities denyAll',
    (call: Call) => decide(call, 'asks'),
  ),
  ...each('hasIpAddress hasVariable', (call: Call) => decide(call, 'unknown')),
  access: (call) => {
    const passes = letsIn(call, call.args[0])
    return decide(call, passes === undefined ? 'unknown' : passes ? 'passes' : 'asks')
  },
}

export const springSecurity: Record<string, Native> = {
  ...each('any.requestMatchers any.antMatchers any.mvcMatchers any.pathMatchers any.matchers', match),
  'any.regexMatchers': ({ tracer, args, module }) =>
    matcher(matcherOf(tracer, outside('regexMatcher()', { args }), module)),
  ...each('any.anyRequest any.anyExchange', () => matcher(everything)),
  ...methodsOf([matched], {
    ...decisions,
    // `not().anonymous()`, `not().hasRole("GUEST")`
    not: ({ self }) => outside('spring.others', { data: matcherIn(self) }),
  }),
  ...methodsOf(['spring.others'], {
    ...Object.fromEntries(
      Object.keys(decisions).map((name): [string, Native] => [
        name,
        (call) => {
          const one = oneOf(call.self) as Located<'outside'>
          const self = matcher(one.data as Matcher)
          return decide({ ...call, self }, name === 'anonymous' ? 'asks' : 'unknown')
        },
      ]),
    ),
  }),
  ...each('any.securityMatcher any.securityMatchers', limit),
  ...methodsOf(['spring.matching'], each('requestMatchers antMatchers mvcMatchers regexMatchers', limit)),
  // `http.antMatcher("/api/**")`, or one alone
  'any.antMatcher': (call) =>
    /^$|RequestMatcher$/.test(pathOf(call.self)) ? outside('antMatcher()', { args: call.args }) : limit(call),
  'any.ignoring': () => outside('spring.ignoring'),
  ...methodsOf(['spring.ignoring'], each('requestMatchers antMatchers mvcMatchers regexMatchers', ignore)),
  // These refuse whatever no rule names; `authorizeRequests` doesn't.
  ...each(
    'any.authorizeHttpRequests any.authorizeExchange',
    part('spring.registry', (chain) => {
      chain.rest = 'asks'
    }),
  ),
  'any.withObjectPostProcessor': askSource,
  'any.csrf': part(
    forgery,
    () => undefined,
    (chain) => delete chain.forgery,
  ),
  ...methodsOf([forgery], {
    disable: (call) => {
      delete chainNow.in(call.tracer)?.forgery
      return httpNow
    },
    // `csrf.csrfTokenRepository(CookieCsrfTokenRepository.withHttpOnlyFalse())`
    csrfTokenRepository: note(({ forgery }, { args }) => {
      if (forgery && /\bCookie\w*CsrfTokenRepository\b/.test(pathOf(args[0]))) forgery.header = 'X-XSRF-TOKEN'
    }),
    ...each(
      'ignoringRequestMatchers ignoringAntMatchers',
      note(({ forgery }, call) => forgery?.spared.push(matcherIn(match(call)))),
    ),
    // Which requests a matcher of the program's own means is out of sight.
    requireCsrfProtectionMatcher: note(({ forgery }) => {
      if (forgery) forgery.isForSome = true
    }),
  }),
  'any.sessionCreationPolicy': note((chain, { args }) => {
    if (/\bSTATELESS$/.test(pathOf(args[0]))) chain.isStateless = true
  }),
  ...each(
    'any.oauth2ResourceServer any.opaqueToken',
    signIn(({ tracer, module }) => signInByToken(tracer, module.path)),
  ),
  'any.httpBasic': signIn(() => signInBy('basicAuth')),
  ...each(
    'any.formLogin any.oauth2Login any.saml2Login any.openidLogin',
    signIn(({ tracer, module }) => signInBySession(tracer, module.path)),
  ),
  ...methodsOf([way], {
    disable: withoutWay,
    // Whoever has to sign in gets to this page.
    loginPage: note((chain, { args }) => {
      const page = textOf(args[0])
      if (page) chain.rules.unshift({ for: ofPath(page), does: 'passes' })
    }),
  }),
  ...each('any.apply any.with', goOnWith),
  'any.customize': customize,
  ...each('any.getBean any.getInstance', partNamed),
  ...each('any.addFilterBefore any.addFilterAfter any.addFilterAt any.addFilter', addFilter),
  [headerFilter]: () => outside(headerFilter, { data: { name: 'SM_USER' } }),
  [`${headerFilter}.setPrincipalRequestHeader`]: ({ self, args }) => {
    const [one, name] = [oneOf(self), textOf(args[0])]
    if (one.is === 'outside' && name) (one.data as { name: string }).name = name
    return undefined
  },
  // `super.configure(http)`
  'WebSecurityConfigurerAdapter.configure': ({ tracer, args, module }) => {
    if (/HttpSecurity/.test(pathOf(args[0]))) askAll(tracer, module, false)
    return undefined
  },
}
