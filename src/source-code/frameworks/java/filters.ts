import type { CodePlace } from '../../../codescan/model/records'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { isTestFile } from '../../test-files'
import { sourceWithNames } from './credentials'
import { goTogether } from './modules'

// What stands before all controllers of a program in Java, and is put there elsewhere.

const interceptors = ['HandlerInterceptor', 'HandlerInterceptorAdapter']
const filters = [
  'Filter',
  'GenericFilterBean',
  'OncePerRequestFilter',
  'WebFilter',
  'ContainerRequestFilter',
  'HttpServerFilter',
]

/** Filters that only read credentials. */
const readers = [
  'UsernamePasswordAuthenticationFilter',
  'AbstractAuthenticationProcessingFilter',
  'AbstractPreAuthenticatedProcessingFilter',
  'BasicAuthenticationFilter',
  'BasicHttpAuthenticationFilter',
  'AuthenticatingFilter',
  'AuthFilter',
  // Whom Quarkus refuses is said by annotations and settings.
  'HttpAuthenticationMechanism',
]

/** These fill in parameters of controllers. */
const resolvers = ['HandlerMethodArgumentResolver']

/** `fail(response, 401, "…")` refuses a request, too, and so does a redirect to a login page. */
export const refuses =
  /\b(?:session|token|user|principal)\s*==\s*null\b[^;]*\b(?:sendError|setStatus)\(\s*(?:\w+\.)*(?:403|SC_FORBIDDEN)|\.write\(\s*"log_?(?:in|out)|\b(?:SC_)?UNAUTHORIZED\b|\b(?:sendError|setStatus|status|WebApplicationException)\(\s*401\b|\w\(\s*\w+,\s*401\b|\bnew\s+(?:Unauthorized|NotAuthorized|Authentication|NotLogin|Auth)\w*Exception\b|\b(?:NOT?_?LOGIN|NEED_?LOGIN|NOT_LOGGED_IN)/i

/** These names, and those of the program's own types that say the same: `interface SignInFilter extends Filter` */
export const withOwnNames = ({ program }: Tracing, names: readonly string[]): readonly string[] => [
  ...names,
  ...names.flatMap((name) =>
    program.building('java', name).flatMap(({ types }) =>
      [...types.values()].flatMap(({ code }) => {
        const isOne = code.bases.some((base) => base.is === 'named' && base.name === name)
        return isOne && code.sort === 'interface' ? [code.name] : []
      }),
    ),
  ),
]

/** The files with classes that build on one of these, as far as they end up in one program with another file. */
function* sources(tracer: Tracing, file: string, names: readonly string[]): Generator<string> {
  for (const name of withOwnNames(tracer, names)) {
    for (const module of tracer.program.building('java', name))
      if (!/(?:^|\/)tests?\//i.test(module.path) && goTogether(tracer.program, module.path, file))
        yield sourceWithNames(tracer, module)
  }
}

/** `new HttpServletRequestWrapper(request) { public String getRequestURI() { … } }`: routes see other addresses than callers write. */
const changesAddress =
  /\bHttpServletRequestWrapper\b[\s\S]*?\bString\s+(?:getRequestURI|getServletPath|getPathInfo)\(\)/

/** Where filters of a program give requests another address. */
export const addressChanges = ({ program }: Tracing): CodePlace[] =>
  filters
    .flatMap((name) => program.building('java', name))
    .flatMap(({ path: file }) => {
      const source = program.excerpt(file, 1, Number.POSITIVE_INFINITY)
      const { index } = isTestFile(file) ? {} : (changesAddress.exec(source) ?? {})
      return index === undefined ? [] : [{ file, line: source.slice(0, index).split('\n').length }]
    })

/** The source of all classes that read credentials. */
export function* guardSources(tracer: Tracing, file: string): Generator<string> {
  yield* sources(tracer, file, [...readers, ...resolvers])
  const strict = [...sources(tracer, file, [...filters, ...interceptors])].filter((source) =>
    refuses.test(source),
  )
  yield* strict
  // `new ApiKeyService(request).authenticate()`: another class may check the credentials.
  const helpers = new Set(
    strict.flatMap((source) => [...source.matchAll(asksHelper)].map(([, name]) => name!)),
  )
  for (const name of helpers)
    for (const module of tracer.program.defining('java', name)) yield sourceWithNames(tracer, module)
}
const asksHelper = /\bnew\s+(\w*(?:Auth(?!or)|Token|Session|ApiKey)\w*(?<!Exception))\(/g

/** `context.addFilter(authentication, "/api/*", …)` where a program starts its server. */
export function noteFilters(tracer: Tracing, source: string): void {
  if (addsGuard.test(source)) addedGuard.set(tracer, true)
}
const addedGuard = new Noted<true>()
const addsGuard = /\baddFilter\w*\([^;]*(?:auth(?!or(?!i[sz]))|log_?in|token|security|shiro)/i

/** Filters that are put there by hand, whose code isn't followed for each address. */
export const areFilteredElsewhere = (tracer: Tracing): boolean => addedGuard.in(tracer) === true
