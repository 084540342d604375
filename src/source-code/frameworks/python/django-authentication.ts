import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Located, type Module, oneOf, plainTextOf, type Value } from '../../program/values'
import { signInIn, signInWithQuery } from '../../sign-in/sign-ins'
import { allMethods } from '../marks'

/** What code says beside itself. */
export const wordsAside = /"""[\s\S]*?"""|'''[\s\S]*?'''|#.*$/gm

// Authentication classes run before permissions: if one refuses an anonymous request, permissions don't matter.

/** Authentication classes of packages let anonymous requests pass. */
const isOfPackage =
  /^(?:rest_framework\w*|knox|oauth2_provider|dj_rest_auth|mozilla_django_oidc|allauth|social_django|rest_social_auth)\./

/** A class as the settings name it: `'shop.auth.TokenAuthentication'`. */
export function classNamed(tracer: Tracing, value: Value, module: Module): Value {
  const one = oneOf(value)
  const [, home, name] = /^([\w.]+)\.(\w+)$/.exec(plainTextOf(one) ?? '') ?? []
  const other = home ? tracer.names.moduleAt(home, module) : undefined
  return (other && name && tracer.names.exported(other, name, 'value')) || one
}

/** What one does with a request without credentials; undefined where that can't be told. */
export function withoutCredentials(tracer: Tracing, value: Value): 'goes on' | 'refuses' | undefined {
  const one = oneOf(value)
  if (one.is !== 'type') {
    const name = one.is === 'outside' ? one.path : (plainTextOf(one) ?? '')
    return isOfPackage.test(name) ? 'goes on' : undefined
  }
  const methods = allMethods(tracer, one)
  const asking = methods.find(({ code }) => code.name === 'authenticate')
  if (asking) return firstEnd(tracer, asking, methods)
  const refuses = methods.some(
    (method) =>
      looksFor.test(method.code.name) && !isOnlyForTheirs.test(method.code.name) && raises(tracer, method),
  )
  return refuses ? undefined : 'goes on'
}

/** What packages call to find out whether anything was shown at all. */
const looksFor = /^get_\w*(?:header|token|key|value|authorization)$/
const isOnlyForTheirs = /validated/

const raises = (tracer: Tracing, { code, scope }: Located<'function'>): boolean =>
  /^[ \t]*raise\b/m.test(sourceOf(tracer, scope.module, code))

/** How they show who they are, as the code of the class says. */
export function signInOfClass(tracer: Tracing, value: Value): SignIn | undefined {
  const one = oneOf(value)
  const source = one.is === 'type' ? sourceOf(tracer, one.module, one.code) : ''
  const parameter = /headers|META/.test(source) ? undefined : inQuery.exec(source)?.[1]
  return parameter ? signInWithQuery(parameter) : signInIn(source)
}

/** `request.query_params.get('jwt')` */
const inQuery = /\b(?:query_params|GET)(?:\.get\(|\[)\s*['"]([\w-]+)['"]/

const sourceOf = ({ program }: Tracing, { path }: Module, code: { line: number; lastLine: number }): string =>
  program.excerpt(path, code.line, code.lastLine).replace(wordsAside, '')

/** `if token:`, `if key == wanted:`, which only holds with credentials. */
const hasShown = /^\s*(?:el)?if\s+\w*(?:token|key|header|auth|cookie|credential|session)\w*\s*(?::|and\b|==)/i
/** `if not token:`, `if header is None:`, `except KeyError:` */
const meansAnonymous = /^\s*(?:(?:el)?if\b.*(?:\bnot\b|\bNone\b|!=|<|\bFalse\b|== ?0)|except\b|else\b)/
const isAboutAddress = /\b(?:path|method|url|settings|DEBUG)\b/

/** Where such a method ends first without credentials: with no user, or with an error. */
function firstEnd(
  tracer: Tracing,
  { code, scope }: Located<'function'>,
  methods: readonly Located<'function'>[],
): 'goes on' | 'refuses' | undefined {
  const around: { depth: number; line: string }[] = []
  // `found = super().authenticate(request)`
  let found = ''
  const isForOthers = ({ line }: { line: string }) =>
    hasShown.test(line) || (found !== '' && new RegExp(`^\\s*if\\s+${found}\\s*:`).test(line))
  // Short ones stand right behind their names.
  const body = sourceOf(tracer, scope.module, code).replace(/^\s*(?:async )?def [^\n]*?\)[^:\n]*:/, '')
  for (const line of body.split('\n')) {
    const depth = line.search(/\S/)
    if (depth < 0) continue
    while (around.length > 0 && around.at(-1)!.depth >= depth) around.pop()
    if (around.some(isForOthers)) continue
    const conditions = around.filter((one) => /^\s*(?:if|elif|else|except)\b/.test(one.line))
    const isPlain = conditions.every((one) => meansAnonymous.test(one.line) && !isAboutAddress.test(one.line))
    if (/^\s*raise\b/.test(line)) return isPlain ? 'refuses' : undefined
    if (/^\s*return\b/.test(line)) {
      const givesNoUser =
        /^\s*return(?:\s+None|\s+super\(.*\)\.authenticate\(.*)?\s*$/.test(line) ||
        (found !== '' && line.trim() === `return ${found}`)
      return givesNoUser && isPlain ? 'goes on' : undefined
    }
    found = /^\s*(\w+) = super\(.*\)\.authenticate\(/.exec(line)?.[1] ?? found
    // Functions that it calls may refuse the request, too.
    for (const [, name] of line.matchAll(/\b(\w+)\(/g)) {
      const called =
        methods.find((one) => one.code.name === name && one.code !== code) ??
        oneOf(tracer.names.find(scope.module, name!, 'value'))
      if (called.is !== 'function') continue
      if (raises(tracer, called)) return undefined
    }
    around.push({ depth, line })
  }
  return 'goes on'
}
