import type { Expression, Mark, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { type Located, oneOf, plainTextOf, type Scope } from '../../program/values'
import type { Marked, Marks } from '../marks'
import type { Reading } from '../routes'
import { partsOf } from './nest-apps'
import { middlewareFor } from './nest-middleware'
import { spares } from './spared-addresses'

// Who has to sign in: marks say which guards stand before a class and its methods, and who needs none.

/** `const Auth = () => applyDecorators(UseGuards(JwtGuard), …)`: what the program's own decorators are made of. */
function composed(tracer: Tracing, { scope }: Marks, type: Marked, code: Marked) {
  const makers = [...type.marks, ...code.marks].flatMap(({ name }) => {
    const one = oneOf(tracer.names.find(scope.module, name, 'value'))
    const source = one.is === 'function' ? sourceOf(tracer, one) : ''
    return one.is === 'function' && /UseGuards|SetMetadata/.test(source) ? [{ source, scope: one.scope }] : []
  })
  const guards = makers.flatMap(({ source, scope }) =>
    [...source.matchAll(/\bUseGuards\(([^()]*)\)/g)]
      .flatMap(([, names = '']) => names.match(/\w+/g) ?? [])
      .map((name) => guardIn(tracer, { is: 'name', name }, scope)),
  )
  return { source: makers.map(({ source }) => source).join(''), guards }
}

export function noteSignIn(
  { contract, tracer, path }: Reading,
  marks: Marks,
  type: TypeCode,
  code: Marked,
): void {
  const guards = [...marks.all(type, 'UseGuards', 'Auth'), ...marks.all(code, 'UseGuards', 'Auth')]
  const made = composed(tracer, marks, type, code)
  const written = [
    ...guards.flatMap(({ args }) => args.map(({ value }) => guardIn(tracer, value, marks.scope))),
    ...made.guards,
  ]
  if (
    marks.find(code, 'Public', 'SkipAuth', 'AllowAnonymous', 'AllowAny', 'IsPublic') ??
    marks.find(type, 'Public', 'SkipAuth', 'AllowAnonymous', 'AllowAny', 'IsPublic')
  ) {
    // That is for the guard of all: one that wants a key knows nothing of it.
    const key = written.map(keyAskedBy).find(Boolean)
    if (key) contract.signedInWith('header', key)
    else if (
      written.some((one) => !isForAll(one) && (knowsPrograms.test(one.name) || asksAnyway.test(one.source)))
    )
      contract.gaps.add('auth-unknown')
    else contract.isOpen = true
    return
  }
  const above = partsOf(tracer).around.get(type)?.guards ?? []
  const own = above.map((one) => sourceOf(tracer, one))
  if (own.some((source) => letsThrough(tracer, marks, [...type.marks, ...code.marks], source))) {
    contract.isOpen = true
    return
  }
  if (
    written.length === 0 &&
    above.length > 0 &&
    above.every((one, index) => spares(tracer, own[index]!, one, path))
  ) {
    contract.isOpen = true
    return
  }
  const before = middlewareFor(tracer, type, path).map((one) => ({
    name: one.code.name,
    source: sourceOf(tracer, one),
  }))
  const said = [...written, ...before]
  // Who lets everybody pass may still say how the next one knows them.
  const asking = said.some(({ name }) => !letsPass.test(name) && !knowsPrograms.test(name))
    ? said
    : said.filter(({ name }) => knowsPrograms.test(name))
  const names =
    [...asking.map(({ name }) => name), ...above.map(({ code }) => code.name)].join() + made.source
  const sources = [...asking.map(({ source }) => source), ...own]
  // `req.headers.auth`, where the usual header isn't mentioned.
  const [, ownHeader] = usualHeader.test(sources.join()) ? [] : (readsHeader.exec(sources.join()) ?? [])
  if (marks.find(code, 'ApiBearerAuth') ?? marks.find(type, 'ApiBearerAuth')) contract.signedIn('bearerAuth')
  else if (marks.find(code, 'ApiBasicAuth') ?? marks.find(type, 'ApiBasicAuth'))
    contract.signedIn('basicAuth')
  else if (ownHeader) contract.signedInWith('header', ownHeader)
  else if (/jwt|bearer/i.test(names + sources.join())) contract.signedIn('bearerAuth')
  else if (/basic/i.test(names)) contract.signedIn('basicAuth')
  else if (guards.length > 0 || /auth|guard/i.test(names) || own.some(refusesAnonymous))
    contract.gaps.add('auth-unknown')
}

/** `if (!user) throw new UnauthorizedException()` */
const refusesAnonymous = (source: string) =>
  /!\s*(?:\w+\??\.)*(?:user|session)\b[^;]{0,40}\bthrow\s+new\s+Unauthori[sz]ed/.test(source)

/** `@Roles('public')`, where the guard of all says `if (roles.includes('public')) return true`. */
function letsThrough(tracer: Tracing, marks: Marks, all: readonly Mark[], guard: string): boolean {
  const free = [...guard.matchAll(/['"](\w+)['"]\)*\s*\{?\s*return true\b/g)].map(([, word]) => word)
  if (free.length === 0) return false
  return all.some((mark) => {
    const word = plainTextOf(marks.value(mark))
    if (!word || !free.includes(word)) return false
    const maker = oneOf(tracer.names.find(marks.scope.module, mark.name, 'value'))
    return maker.is === 'function' && sourceOf(tracer, maker).includes('SetMetadata')
  })
}

/** `RolesGuard`, but no `OptionalAuthGuard` */
const asksPeople =
  /^(?!\w*(?:optional|maybe|anonymous|throttl|rate_?limit|api_?key|public|guest))\w*(?:auth|log_?in|logged|role|admin|permission|user|session|access|member|owner)/i

const usualHeader = /authorization|bearer|ExtractJwt/i
const readsHeader = /\bheaders(?:\?)?(?:\.|(?:\?\.)?\[['"])(auth|[\w-]*(?:token|key))\b/i

/** Who looks at marks lets through what is public. */
const isForAll = ({ source }: { source: string }) => /reflect/i.test(source)
const keyAskedBy = (one: { source: string }) =>
  isForAll(one) ? undefined : readsHeader.exec(one.source.replace(passesSooner, ''))?.[1]

/** `if (request.headers['x-api-key']) return true` refuses no request that lacks it. */
const passesSooner = /\bif\s*\([^()=!]*\bheaders\b[^()=!]*\)\s*\{?\s*return true\b/g

/** `return this.authGuard.validate(context)`: it hands the question on to one who asks for a sign-in. */
const asksAnyway =
  /\breturn\s+(?:await\s+)?this\.(?!\w*(?:optional|maybe|anonymous|throttl|public|guest))\w*auth\w*guard\.\w+\(\s*context\b/i

const letsPass = /optional|maybe|anonymous|throttl|rate_?limit/i
const knowsPrograms = /api[_-]?key/i

/** A guard by its class, or as it is written: `AuthGuard('jwt')`. */
function guardIn(tracer: Tracing, written: Expression, scope: Scope): { name: string; source: string } {
  const one = oneOf(tracer.evaluate(written, scope))
  return one.is === 'type'
    ? {
        name: one.code.name,
        source: sourceOf(tracer, one) + (asksPeople.test(one.code.name) ? calledBy(tracer, one) : ''),
      }
    : { name: JSON.stringify(written), source: '' }
}

/** `return isSessionValid(request)`: a guard may leave it to functions beside it to look who is there. */
function calledBy(tracer: Tracing, one: Located<'type' | 'function'>, depth = 0): string {
  const module = one.is === 'type' ? one.module : one.scope.module
  const names = new Set(
    Array.from(sourceOf(tracer, one).matchAll(/(?<![.\w])([a-z]\w*)\(/g), ([, name]) => name!),
  )
  return [...names]
    .map((name) => oneOf(tracer.names.find(module, name, 'value')))
    .flatMap((other) =>
      other.is === 'function' && other.code !== one.code
        ? [sourceOf(tracer, other), depth < 1 ? calledBy(tracer, other, depth + 1) : '']
        : [],
    )
    .join('\n')
}

export const sourceOf = ({ program }: Tracing, one: Located<'type' | 'function'>): string => {
  const { path } = one.is === 'type' ? one.module : one.scope.module
  return program.excerpt(path, one.code.line, one.code.lastLine)
}
