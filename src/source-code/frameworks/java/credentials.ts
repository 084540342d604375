import type { Expression } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Module, plainTextOf } from '../../program/values'
import { signInIn, signInWithCookie, signInWithHeader } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { selfOf } from '../marks'
import { goTogether, onceAround } from './modules'

// What filters and their like read of a request to know who sends it, by the words of their code.

/** `request.getHeader(`, `WebUtils.getCookie(request, `, `cookie.getName().equals(`, followed by the name of a constant or a field */
const asksByName =
  /\b(getHeader(?:String)?\(\s*|getCookie\(\s*\w+\s*,\s*|getName\(\)\s*\.equals\(\s*)((?:this\.)?\w+(?:\.\w+)*)(?=\s*\))/g
/** `COOKIE_NAME.equals(cookie.getName())` */
const comparesName = /\b([A-Z]\w*(?:\.\w+)*)(?=\s*\.equals(?:IgnoreCase)?\(\s*\w+\.getName\(\))/g
const comments = /\/\*[\s\S]*?\*\/|^[ \t]*\/\/.*$/gm

/** The code of a file without comments, with the names of headers and cookies in place of what stands for them. */
export function sourceWithNames(tracer: Tracing, module: Module): string {
  const source = tracer.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY).replace(comments, '')
  const named = (path: string, asked: string, getter = '') => {
    const said = textBehind(tracer, module, path.replace(/^this\./, ''), source)
    return said === undefined ? asked : `${getter}"${said}"`
  }
  return source
    .replace(asksByName, (asked, getter, path) => named(path, asked, getter))
    .replace(comparesName, (path) => named(path, path))
}

/** `Shop.KEY_HEADER`, or `header` where that is `@Value("${shop.header}") String header` */
export function textBehind(
  tracer: Tracing,
  module: Module,
  path: string,
  source: string,
): string | undefined {
  const [first = '', ...rest] = path.split('.')
  const written = new RegExp(`\\b${rest.at(-1) ?? first}\\s*=\\s*"([^"]*)"`).exec(source)?.[1]
  if (written !== undefined) return written
  for (const { code } of module.types.values()) {
    const field = rest.length === 0 && code.fields.find(({ name }) => name === first)
    if (field) return plainTextOf(tracer.member(selfOf(code, module), first, module))
  }
  const value = rest.reduce<Expression>((of, name) => ({ is: 'member', of, name }), {
    is: 'name',
    name: first,
  })
  return plainTextOf(tracer.evaluate(value, module.scope))
}

/** `WebUtils.getCookie(request, "token")`, `"token".equals(cookie.getName())` */
const cookies =
  /\bgetCookie\(\s*\w+\s*,\s*"([^"]+)"|"([^"]+)"\s*\.equals\(\s*\w+\.getName\(\)|\.getName\(\)\s*\.equals\(\s*"([^"]+)"/
const readsHeader = /\bgetHeader\w*\(\s*(?:\w+\.)*"?(?:authori[sz]ation|[\w-]*(?:token|key))\b/i

/** The cookie that this code looks for. */
export function cookieIn(source: string): string | undefined {
  const [, ...names] = /\bgetCookies?\(/.test(source) ? (cookies.exec(source) ?? []) : []
  return names.find(Boolean)
}

/** Some code of a program may take a scheme off: `token.replace("Bearer ", "")`. */
const takesScheme = onceAround(({ program }, file): boolean =>
  program.paths.some(
    (path) =>
      path.endsWith('.java') &&
      !isTestFile(path) &&
      goTogether(program, path, file) &&
      /\bbearer\b/i.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
  ),
)

/** How this code of a file knows who sends a request. */
export function credentialsIn(tracer: Tracing, file: string, source: string): SignIn | undefined {
  const cookie = cookieIn(source)
  const way = cookie && !readsHeader.test(source) ? signInWithCookie(cookie) : signInIn(source)
  // `jwt.parse(request.getHeader("Authorization"))`
  const isBare =
    way?.name === 'bearerAuth' &&
    readsWhole.test(source) &&
    !cutsText.test(source) &&
    !takesScheme(tracer, file)
  return isBare ? signInWithHeader('Authorization') : way
}
/** `header.substring(SCHEME.length())` */
const cutsText = /\.(?:substring|split|replace\w*)\(/
const readsWhole = /\bgetHeader(?:String)?\(\s*(?:\w+\.)*"?authori[sz]ation\b/i
