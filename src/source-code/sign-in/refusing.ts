import type { Mark } from '../code'
import { allMethods } from '../frameworks/marks'
import type { Tracing } from '../program/natives'
import { type Located, type Module, oneOf, type Value } from '../program/values'
import { isHarmless } from './names'

// Marks of a handler or its class may refuse requests: then it isn't public, whatever its address is called.

/** Words in code that refuses requests. */
export const refusal =
  /\b40[13]\b|forbid|unauthori[sz]ed|(?<!method[_ ]?)not[_ ]?allowed|(?:access|permission)_?denied|(?:(?<!o)auth\w*|permission|authorization)_?(?:failed|error|exception)|not_?authenticated|(?:log_?in|auth\w*|token)_required\(/i
/** Names of guards whose code isn't here. */
const asksByName =
  /auth(?!or(?!i[sz]))|log_?in|signed|jwt|token|permission|guard|protect|secur|restrict|role|admin|scope|verif|access|grant|only\b/i
const requiresNone = /csrf|not_?required|exempt|optional|anonymous|public|allow_?any|schema|swagger|docs?\b/i

/** Whether this code may refuse requests, or is something of a package that is called like a guard. */
export function mayRefuse(tracer: Tracing, value: Value): boolean {
  const one = oneOf(value)
  if (one.is === 'function') {
    const { code, scope } = one
    return (
      refusal.test(tracer.program.excerpt(scope.module.path, code.line, code.lastLine)) ||
      asksOthers(tracer, one)
    )
  }
  if (one.is === 'type')
    return allMethods(tracer, one).some((method) => mayRefuse(tracer, method)) || soundsStrict(one.code.name)
  return one.is === 'outside' && soundsStrict(one.path)
}

/** `if not sso.check(request): …`, `return sso.check(request)`: code that isn't here decides about the request. */
function asksOthers(tracer: Tracing, { code, scope }: Located<'function'>): boolean {
  const source = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  return [...source.matchAll(asked)].some(([, name = '']) => {
    const [first = ''] = name.split('.')
    const start = isHarmless(name) ? undefined : tracer.names.find(scope.module, first, 'value')
    return start !== undefined && oneOf(start).is === 'outside'
  })
}
const asked = /^[ \t]*(?:(?:if|return|await|not|match)[ \t]+)*([\w.]+)\([^()\n]*\breq(?:uest)?\b/gm

const soundsStrict = (name: string) => {
  const own = name.split('.').slice(-2).join('.')
  return asksByName.test(own) && !requiresNone.test(own)
}

/** `@auth.route('/login')` says where a handler stands, and `@auth.expect(form)` what it takes. */
const describes =
  /(?:^|\.)(?:route|get|post|put|patch|delete|head|options|expect|response|arguments|input|output|doc|marshal_with|errorhandler)$/

/** `@device_only`, `#[DeviceOnly]` */
export function marksRefuse(tracer: Tracing, marks: readonly Mark[], module: Module): boolean {
  return marks.some(({ name }) => {
    if (describes.test(name)) return false
    const [first = '', ...rest] = name.split('.')
    const start = tracer.names.find(module, first, 'value')
    const value = start && rest.reduce((of, part) => tracer.member(of, part, module), start)
    const isKnown = value && /^(?:function|type)$/.test(oneOf(value).is)
    return isKnown ? mayRefuse(tracer, value) : soundsStrict(name)
  })
}

/** Whether a class may refuse requests in methods that its framework calls before any handler. */
export function classRefuses(tracer: Tracing, type: Located<'type'>, before: RegExp): boolean {
  const methods = allMethods(tracer, type)
  const first = methods.filter(({ code }) => before.test(code.name))
  const called = first.flatMap(({ code, scope }) => {
    const text = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
    return methods.filter(({ code }) => text.includes(`.${code.name}(`))
  })
  return [...first, ...called].some((method) => mayRefuse(tracer, method)) || buildsOnStrict(tracer, type)
}

/** `class Orders(ProtectedResource)`, where that is of a package */
export const buildsOnStrict = (
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
): boolean =>
  code.bases.some((type) => {
    const meaning = tracer.meanings.of({ type, module })
    return meaning.is === 'foreign'
      ? /guarded|protected|secured|restricted|required|authenticated/i.test(meaning.name)
      : meaning.is === 'defined' && meaning.code !== code && buildsOnStrict(tracer, meaning)
  })
