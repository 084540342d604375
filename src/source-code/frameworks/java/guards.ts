import type { FunctionCode, TypeCode } from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Module, oneOf, outside, textOf, type Value } from '../../program/values'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import { methodOf, selfOf } from '../marks'
import type { Reading } from '../routes'
import { isPlaced, type Met, mayRefuse, metFrom, notePlaced, seenBy } from './filter-outcomes'
import { refuses } from './filters'
import { goTogether, onceAround } from './modules'

// Code that stands before controllers and sends away who has not signed in: which of them it means.

export const sourceOf = (
  { program }: Tracing,
  { path }: Module,
  { line, lastLine }: TypeCode | FunctionCode,
) => program.excerpt(path, line, lastLine)

// ---- Interceptors of Spring

interface Pattern {
  paths: readonly string[]
  /** undefined where it can't be told */
  asks: boolean | undefined
}

/** Of several patterns the first that fits holds; one without paths fits all. */
interface Interceptor {
  patterns: Pattern[]
  /** The file that adds it. */
  file: string
  filter?: Located<'function'>
  /** It belongs to a package, and may refuse any request. */
  isForeign?: boolean
}

/** Whether each guard of an operation requires a user there; undefined where that can't be told. */
export function interceptedAt(reading: Reading, isMeant: (pattern: Pattern) => boolean): Met[] {
  return interceptorsOf(reading.tracer).flatMap(({ patterns, filter, file, isForeign }) => {
    if (!seenBy(reading, file)) return []
    const found = patterns.find(isMeant)
    if (found?.asks && isForeign) return [{ refuses: undefined }]
    return found?.asks && filter ? metFrom(file, reading, filter) : found ? [{ refuses: found.asks }] : []
  })
}

const interceptorsOf = once((): Interceptor[] => [])

/** Whether one is followed that says for which addresses Sa-Token asks for a sign-in. */
export const tellsSaToken = (tracer: Tracing): boolean =>
  interceptorsOf(tracer).some(({ filter }) => filter !== undefined && !filter.self)

const isRefusal = ({ body: [only, more] }: FunctionCode): boolean =>
  !more && only?.is === 'return' && only.value?.is === 'constant' && only.value.value === false

/** The class of one who may send people away, and the method that does it. */
export function guardIn(
  { tracer, module: { path: file } }: Pick<Call, 'tracer' | 'module'>,
  value: Value | undefined,
  names: RegExp,
): Interceptor | undefined {
  const one = oneOf(value)
  const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  const meaning = one.is === 'type' ? one : typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined' && meaning?.is !== 'type') return undefined
  const { code, module } = meaning
  const source = sourceOf(tracer, module, code)
  const patterns: Pattern[] = [{ paths: [], asks: true }]
  // `boolean isAccessAllowed(…) { return false; }` leaves it to another method.
  const methods = code.methods.filter((one) => names.test(one.name) && !isRefusal(one))
  const method = methods.find(({ name }) => name === 'isAccessAllowed') ?? methods[0]
  if (!method || !mayRefuse(source)) return undefined
  notePlaced(tracer, code)
  const self = one.is === 'object' ? one : selfOf(code, module)
  return { file, patterns, filter: { ...methodOf(method, code, module), self } }
}

/** Puts a filter before all that these patterns mean: `/api/*` is all below that. */
export function putGuard(tracer: Tracing, guard: Interceptor, patterns: readonly string[]): void {
  const paths = patterns.map((path) => path.replace(/\/\*$/, '/**'))
  interceptorsOf(tracer).push({ ...guard, patterns: [{ paths, asks: true }] })
}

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
const addFilter: Native = (call) => {
  const { tracer, args } = call
  const guard = guardIn(call, filterIn(tracer, args.at(-1)), /^doFilter/)
  return outside('java.filter', { ...(guard && { data: guard }) })
}

/** `.addMappingForUrlPatterns(types, false, "/api/*")`, `.addUrlPatterns("/api/*")`: for all below that. */
const mapFilter: Native = (call) => {
  const { tracer, self } = call
  const one = oneOf(self)
  const guard = one.is === 'outside' ? (one.data as Interceptor | undefined) : undefined
  const paths = textsIn(call)
  if (guard && paths.length > 0) putGuard(tracer, guard, paths)
  return self
}

/** `new SaInterceptor(handle -> StpUtil.checkLogin())` does what it is told. */
function guardOfPackage({ module }: Call, value: Value | undefined): Interceptor | undefined {
  const one = oneOf(value)
  const [asking] = one.is === 'outside' && one.path === 'SaInterceptor' ? (one.args ?? []) : []
  return asking?.is === 'function'
    ? { file: module.path, patterns: [{ paths: [], asks: true }], filter: asking }
    : undefined
}

/** `new SsoInterceptor(loginPath)` of a package: what it lets pass is written there. */
function unknownGuard({ module }: Call, value: Value | undefined): Interceptor | undefined {
  const one = oneOf(value)
  return one.is === 'outside' && speaksOfUsers.test(one.path)
    ? { file: module.path, patterns: [{ paths: [], asks: true }], isForeign: true }
    : undefined
}
const speaksOfUsers = /auth(?!or(?!i[sz]))|sso|log_?in|token|permission|secur|jwt|\bSa[A-Z]/i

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
  const { tracer, args } = call
  const guard =
    guardIn(call, args[0], /^preHandle$/) ?? guardOfPackage(call, args[0]) ?? unknownGuard(call, args[0])
  if (guard) interceptorsOf(tracer).push(guard)
  return outside('spring.interceptor', { data: guard?.patterns ?? [] })
}

const patternsIn = ({ self }: Call): Pattern[] => {
  const one = oneOf(self)
  return one.is === 'outside' ? ((one.data as Pattern[] | undefined) ?? []) : []
}

const textsIn = ({ args }: Call): string[] =>
  args.flatMap((one) => (one.is === 'list' ? one.items : [one])).flatMap((one) => textOf(one) ?? [])

/** `new SaReactorFilter().addInclude("/**").setExcludeList(open).setAuth(one -> StpUtil.checkLogin())` */
const saFilter: Native = ({ tracer, module }) => {
  const guard: Interceptor = { file: module.path, patterns: [{ paths: [], asks: true }] }
  interceptorsOf(tracer).push(guard)
  return outside('sa.Filter', { data: guard })
}
const saFilterOf = ({ self }: Call): Interceptor =>
  (self as Extract<Value, { is: 'outside' }>).data as Interceptor

/** Whoever makes one as a bean has it stand before all addresses. */
export function readSaFilters(tracer: Tracing, type: TypeCode, module: Module): void {
  for (const code of type.methods)
    if (code.returns?.is === 'named' && /^Sa(?:Reactor|Servlet)Filter$/.test(code.returns.name))
      tracer.call(methodOf(code, type, module), [], module)
}

export const springInterceptors: Record<string, Native> = {
  ...each('SaReactorFilter SaServletFilter', saFilter),
  ...methodsOf(['sa.Filter'], {
    ...each('addExclude setExcludeList', (call: Call) => {
      const paths = textsIn(call)
      saFilterOf(call).patterns.unshift({ paths, asks: paths.length > 0 ? false : undefined })
      return call.self
    }),
    setAuth: (call) => {
      const [asking] = call.args
      if (asking?.is === 'function') saFilterOf(call).filter = asking
      return call.self
    },
    ...each('addInclude setIncludeList setBeforeAuth setError', ({ self }: Call) => self),
  }),
  'ServletContext.addFilter': addFilter,
  FilterRegistrationBean: addFilter,
  SaInterceptor: ({ args }) => outside('SaInterceptor', { args }),
  ...methodsOf(['java.filter'], {
    setFilter: (call) => {
      const made = oneOf(addFilter(call))
      const one = oneOf(call.self)
      if (one.is === 'outside' && made.is === 'outside') one.data = made.data
      return undefined
    },
    ...each('addMappingForUrlPatterns addUrlPatterns setUrlPatterns', mapFilter),
  }),
  'any.addInterceptor': addInterceptor,
  ...methodsOf(['spring.interceptor'], {
    addPathPatterns: (call) => {
      const patterns = patternsIn(call)
      const paths = textsIn(call)
      const usual = patterns.findIndex((one) => one.asks && one.paths.length === 0)
      if (usual >= 0) patterns.splice(usual, 1)
      patterns.push({ paths, asks: paths.length > 0 })
      return call.self
    },
    excludePathPatterns: (call) => {
      const paths = textsIn(call)
      // Whom it spares may be said out of sight.
      patternsIn(call).unshift({ paths, asks: paths.length > 0 ? false : undefined })
      return call.self
    },
    ...each('order pathMatcher', ({ self }: Call) => self),
  }),
}
