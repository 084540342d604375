import type { FunctionCode, TypeCode } from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { type Located, type Module, oneOf, outside, textOf, type Value } from '../../program/values'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import { classOf, methodOf, selfOf } from '../marks'
import type { Reading } from '../routes'
import { askedOf, isPlaced, type Met, mayRefuse, metFrom, notePlaced, seenBy } from './filter-outcomes'
import { refuses } from './filters'
import { goTogether, onceAround } from './modules'
import { anyOf, type Matcher, matcherFor, ofPath, unread } from './request-matchers'
import { speaksOfUsers, unseenGuard } from './unseen-guards'

// Code that stands before controllers and sends away who has not signed in: which of them it means.

export const sourceOf = (
  { program }: Tracing,
  { path }: Module,
  { line, lastLine }: TypeCode | FunctionCode,
) => program.excerpt(path, line, lastLine)

/** What stands before some addresses. */
interface Interceptor {
  /** The file that adds it. */
  file: string
  /** All addresses, if there are none. */
  includes: Matcher[]
  excludes: Matcher[]
  filter?: Located<'function'> | undefined
}

const interceptorsOf = once((): Interceptor[] => [])

/** What each of them does with an anonymous request; one of a package may refuse any. */
export function interceptedAt(reading: Reading): Met[] {
  return interceptorsOf(reading.tracer).flatMap(({ includes, excludes, filter, file }): Met[] => {
    const seen = seenBy(reading, file)
    if (!seen) return []
    const asked = askedOf(seen)
    const isIncluded = includes.length === 0 || anyOf(includes).fits(asked)
    const isExcluded = excludes.length > 0 && anyOf(excludes).fits(asked)
    if (isIncluded === false) return []
    if (isExcluded) return [{ does: 'passes', spares: true }]
    const met: Met[] = filter ? metFrom(file, reading, filter) : [{ does: 'unknown' }]
    const isSure = isIncluded && isExcluded === false
    return isSure ? met : met.map((one) => (one.does === 'passes' ? one : { does: 'unknown' }))
  })
}

/** The method of a filter that may send people away. */
export function refusingMethod(
  { tracer }: Pick<Call, 'tracer'>,
  value: Value | undefined,
  names: RegExp,
): Located<'function'> | undefined {
  const type = classOf(tracer, value)
  if (!type) return undefined
  const { code, module } = type
  // `boolean isAccessAllowed(…) { return false; }` leaves it to another method.
  const methods = code.methods.filter((one) => names.test(one.name) && !isRefusal(one))
  const method = methods.find(({ name }) => name === 'isAccessAllowed') ?? methods[0]
  if (!method || !mayRefuse(sourceOf(tracer, module, code))) return undefined
  notePlaced(tracer, code)
  const one = oneOf(value)
  return { ...methodOf(method, code, module), self: one.is === 'object' ? one : selfOf(code, module) }
}

const isRefusal = ({ body: [only, more] }: FunctionCode): boolean =>
  !more && only?.is === 'return' && only.value?.is === 'constant' && only.value.value === false

/** In patterns of servlets, `/api/*` is all below that. */
const ofServlets = (pattern: string): Matcher => ofPath(pattern.replace(/\/\*$/, '/**'))

/** Puts a filter before all that such patterns mean. */
export function putFilter(
  { tracer, module }: Pick<Call, 'tracer' | 'module'>,
  value: Value | undefined,
  patterns: readonly string[],
): void {
  const filter = refusingMethod({ tracer }, value, /^doFilter/)
  if (filter) putMethod(tracer, filter, module.path, patterns)
}

export const putMethod = (
  tracer: Tracing,
  filter: Located<'function'>,
  file: string,
  patterns: readonly string[],
): void =>
  void interceptorsOf(tracer).push({ file, filter, includes: patterns.map(ofServlets), excludes: [] })

/** `new DelegatingFilterProxy("signedIn")` stands for the bean of that name. */
function filterIn(tracer: Tracing, value: Value | undefined): Value | undefined {
  const one = oneOf(value)
  const name = one.is === 'outside' && /FilterProxy$/.test(one.path) && textOf(one.args?.[0])
  if (!name) return value
  for (const base of ['Filter', 'GenericFilterBean', 'OncePerRequestFilter'])
    for (const module of tracer.program.building('java', base))
      for (const { code } of module.types.values())
        if (code.name.toLowerCase() === name.toLowerCase()) return selfOf(code, module)
  return undefined
}

/** `context.addFilter("signedIn", filter)`, `new FilterRegistrationBean<>(filter)` */
const registerFilter: Native = (call) => {
  const guard: Interceptor = { file: call.module.path, includes: [], excludes: [] }
  setFilter(guard, call)
  return outside(registration, { data: guard })
}

const registration = 'FilterRegistrationBean'

function setFilter(guard: Interceptor, call: Call): void {
  const value = filterIn(call.tracer, call.args.at(-1))
  const filter = refusingMethod(call, value, /^doFilter/)
  const isGuard = filter !== undefined || unseenGuard(value, call.module) !== undefined
  if (isGuard && !guard.filter) interceptorsOf(call.tracer).push(guard)
  guard.filter = filter ?? guard.filter
}

/** `new SaInterceptor(handle -> StpUtil.checkLogin())` does what it is told; without that, it reads annotations. */
function guardOfPackage({ tracer }: Call, value: Value | undefined): Partial<Interceptor> | undefined {
  const one = oneOf(value)
  if (one.is !== 'outside') return undefined
  // `new SsoInterceptor(loginPath)` of a package: what it lets pass is written there.
  if (one.path !== 'SaInterceptor') return speaksOfUsers.test(one.path) ? {} : undefined
  saTokenTold.set(tracer, true)
  const [asking] = one.args ?? []
  return asking?.is === 'function' ? { filter: asking } : undefined
}

/** Whether one is there that says for which addresses Sa-Token asks for a sign-in. */
export const saTokenTold = new Noted<true>()

/** Interceptors that refuse anonymous requests, and that were not seen where they are added. */
export const areUnplaced = onceAround((tracer, file): boolean =>
  tracer.program
    .building('java', 'HandlerInterceptor')
    .some(
      (module) =>
        !isTestFile(module.path) &&
        goTogether(tracer.program, module.path, file) &&
        [...module.types.values()].some(
          ({ code }) => !isPlaced(tracer, code) && refuses.test(sourceOf(tracer, module, code)),
        ),
    ),
)

/** `registry.addInterceptor(signedIn).addPathPatterns("/api/**").excludePathPatterns("/api/login")` */
const addInterceptor: Native = (call) => {
  const { tracer, args, module } = call
  const filter = refusingMethod(call, args[0], /^preHandle$/)
  const own = filter ? { filter } : (guardOfPackage(call, args[0]) ?? (unseenGuard(args[0], module) && {}))
  const guard: Interceptor = { file: module.path, includes: [], excludes: [], ...own }
  if (own) interceptorsOf(tracer).push(guard)
  return outside('spring.interceptor', { data: guard })
}

/** `new SaReactorFilter().addInclude("/**").setExcludeList(open).setAuth(one -> StpUtil.checkLogin())` */
const saFilter: Native = ({ tracer, module }) => {
  const data: Interceptor = { file: module.path, includes: [], excludes: [] }
  saTokenTold.set(tracer, true)
  interceptorsOf(tracer).push(data)
  return outside('spring.interceptor', { data })
}

/** Whoever makes one as a bean has it stand before all addresses that it doesn't leave out. */
export function readFilterBeans(tracer: Tracing, type: TypeCode, module: Module): void {
  for (const code of type.methods)
    if (
      code.returns?.is === 'named' &&
      /^(?:FilterRegistrationBean|Sa(?:Reactor|Servlet)Filter)$/.test(code.returns.name)
    )
      tracer.call(methodOf(code, type, module), [], module)
}

/** `<mvc:interceptor><mvc:mapping path="/**"/><mvc:exclude-mapping path="/login"/><bean class="shop.SignedIn"/></mvc:interceptor>` */
export const readInterceptorFiles = once((tracer: Tracing): void => {
  for (const [file, text] of tracer.program.settings) {
    const all = /<mvc:interceptors>([\s\S]*?)<\/mvc:interceptors>/.exec(text)?.[1]
    if (all === undefined || isTestFile(file)) continue
    const said = all.replace(/<!--[\s\S]*?-->/g, '')
    const alone = said.replace(/<mvc:interceptor>[\s\S]*?<\/mvc:interceptor>/g, '')
    const pathsIn = (one: string, tag: string) =>
      Array.from(one.matchAll(new RegExp(`<mvc:${tag}\\s+path="([^"]*)"`, 'g')), ([, path]) => ofPath(path!))
    for (const one of [...(said.match(/<mvc:interceptor>[\s\S]*?<\/mvc:interceptor>/g) ?? []), alone])
      for (const [, name = ''] of one.matchAll(/<bean\b[^>]*\bclass="(?:\w+\.)*(\w+)"/g)) {
        const [type] = tracer.program.defining('java', name).flatMap(({ types }) => types.get(name) ?? [])
        const filter = refusingMethod({ tracer }, type, /^preHandle$/)
        const places = { includes: pathsIn(one, 'mapping'), excludes: pathsIn(one, 'exclude-mapping') }
        if (filter) interceptorsOf(tracer).push({ file, filter, ...places })
      }
  }
})

const textsIn = ({ args }: Call): string[] =>
  args.flatMap((one) => (one.is === 'list' ? one.items : [one])).flatMap((one) => textOf(one) ?? [])

/** `addUrlPatterns(places.protectedOnes())`: where only the running program knows them, they may be any. */
function patternsIn(call: Call): Matcher[] {
  const texts = textsIn(call)
  return texts.length > 0 || call.args.length === 0 ? texts.map(ofServlets) : [unread]
}

const note =
  (does: (guard: Interceptor, call: Call) => void): Native =>
  (call) => {
    const one = oneOf(call.self)
    if (one.is === 'outside') does(one.data as Interceptor, call)
    return call.self
  }
const matcherIn = ({ tracer, args, module }: Call): Matcher => matcherFor(tracer, args, module)

export const springInterceptors: Record<string, Native> = {
  ...each('SaReactorFilter SaServletFilter', saFilter),
  ...each(`ServletContext.addFilter ${registration}`, registerFilter),
  SaInterceptor: ({ args }) => outside('SaInterceptor', { args }),
  ...methodsOf([registration, 'FilterRegistration', 'FilterRegistration.Dynamic', 'Dynamic'], {
    setFilter: note(setFilter),
    // `.addMappingForUrlPatterns(types, false, "/api/*")`
    ...each(
      'addMappingForUrlPatterns addUrlPatterns setUrlPatterns',
      note((guard, call) => guard.includes.push(...patternsIn(call))),
    ),
    // Spring Boot would put it before all addresses; a chain has it already.
    setEnabled: note((guard, { tracer, args: [said] }) => {
      const all = interceptorsOf(tracer)
      if (said?.is === 'constant' && said.value === false && all.includes(guard))
        all.splice(all.indexOf(guard), 1)
    }),
  }),
  'any.addInterceptor': addInterceptor,
  ...methodsOf(['spring.interceptor'], {
    ...each(
      'addPathPatterns addInclude setIncludeList',
      note((guard, call) => guard.includes.push(matcherIn(call))),
    ),
    ...each(
      'excludePathPatterns addExclude setExcludeList',
      note((guard, call) => guard.excludes.push(matcherIn(call))),
    ),
    setAuth: note((guard, { args: [asking] }) => {
      if (asking?.is === 'function') guard.filter = asking
    }),
    ...each('order pathMatcher setBeforeAuth setError', ({ self }: Call) => self),
  }),
}
