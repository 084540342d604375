import type { Tracing } from '../program/natives'

// What stands before all controllers of a program in Java, and is put there elsewhere.

const filters = [
  'Filter',
  'GenericFilterBean',
  'OncePerRequestFilter',
  'HandlerInterceptor',
  'HandlerInterceptorAdapter',
  'WebFilter',
  'ContainerRequestFilter',
  'HttpServerFilter',
]

const refuses =
  /\b(?:SC_)?UNAUTHORIZED\b|\bsendError\(\s*401\b|\bnew\s+(?:Unauthorized|NotAuthorized|Authentication|NotLogin|Auth)\w*Exception\b/i

/** One of a package, by its name: `registry.addInterceptor(new SaInterceptor(…))`. */
const configurers = ['WebMvcConfigurer', 'WebMvcConfigurationSupport', 'WebMvcConfigurerAdapter']
const putsGuard = /\baddInterceptor\([^;]*(?:auth(?!or(?!i[sz]))|log_?in|token|permission|\bSa[A-Z])/i

/** `context.addFilter(authentication, "/api/*", …)` where a program starts its server. */
export function noteFilters({ found }: Tracing, source: string): void {
  if (addsGuard.test(source)) found.set('java filters', true)
}
const addsGuard = /\baddFilter\w*\([^;]*(?:auth(?!or(?!i[sz]))|log_?in|token|security|shiro)/i

/** Whether one of them sends people away who have not signed in. */
export function areWatched({ program, found }: Tracing): boolean {
  const known = found.get('java filters') as boolean | undefined
  if (known !== undefined) return known
  const isBelow = (names: readonly string[], words: RegExp) =>
    names.some((name) =>
      program
        .building('java', name)
        .some(
          ({ path }) =>
            !/(?:^|\/)tests?\//i.test(path) && words.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
        ),
    )
  const are = isBelow(filters, refuses) || isBelow(configurers, putsGuard)
  found.set('java filters', are)
  return are
}
