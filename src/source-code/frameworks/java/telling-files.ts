import type { Program } from '../../program/program'
import { isTestFile } from '../../test-files'

/** A few files of a program say how it starts, how sessions and tokens are found, and what guards and writers of packages are told. */
const telling =
  /\b(?:SpringBootApplication|SpringApplication|Aspect|HeaderHttpSession\w+|DefaultCookieSerializer|SimpleCookie|BearerTokenResolver|Enable\w*(?:Auth|Security|Jwt|Token|Login)\w*|(?:global-)?method-security|Shiro(?:Filter|WebModule)\w*|SecurityAutoConfiguration|Sa(?:Interceptor|ServletFilter|ReactorFilter)|RequestMappingHandlerMapping|\w+AuthenticationMechanismDefinition|LoginConfig|ServletContextHandler|setSessionCookie|FilterChainProxy|DefaultSecurityFilterChain|JSON_WRAPPER_AS_ARRAY_NAME|registerCustomEditor|\w*(?:Auth|Security|Jwt|Token|Login)\w*(?:Filter|Feature|Config(?:uration)?)\.class)\b/

const known = new WeakMap<Program, readonly (readonly [path: string, text: string])[]>()

/** These files, with all that they say: others needn't be searched again for each question. */
export function tellingFiles(program: Program): readonly (readonly [path: string, text: string])[] {
  const before = known.get(program)
  if (before) return before
  const code = program.paths.filter((path) => path.endsWith('.java') && !isTestFile(path))
  const all = [
    ...code.map((path) => [path, program.excerpt(path, 1, Number.POSITIVE_INFINITY)] as const),
    ...[...program.settings].filter(([path]) => !isTestFile(path)),
  ]
  const found = all.filter(([, text]) => telling.test(text))
  known.set(program, found)
  return found
}
