/*
 * Turns the declared type of a parameter or variable into what is known of its value before any
 * code has used it. endsOf asks tokenIn first, which answers only in a function that takes a
 * `Next`, and falls back on instanceOf. ofRequest is the shared test for what counts as the
 * request, so a change to it moves all of its users at once.
 */
import type { Type } from '../../../code'
import type { Tracing } from '../../../program/natives'
import type { Located, Module } from '../../../program/values'
import { nothing, type Thing, unsure, type Walk } from './things'

export const ofRequest =
  /^(?:&\s*(?:'\w+\s+)?(?:mut\s+)?)?(?:\w+::)*(?:Request|Parts|RequestParts|RequestHead|HttpRequest|ServiceRequest|HeaderMap|\w*CookieJar|Cookies|Extensions)\b/
const ofSession = /\bSession\b|\bIdentity\b/

export const takesRequest = ({ code }: Located<'function'>): boolean =>
  code.parameters.some(({ type }) => type?.is === 'named' && ofRequest.test(type.name))

/** What a parameter is, as far as its type says it. */
export function instanceOf(tracer: Tracing, type: Type | undefined, module: Module): Thing {
  // A type without a name becomes an empty string, which fits neither pattern, so the answer is
  // unsure.
  const name = type?.is === 'named' ? type.name : ''
  if (ofRequest.test(name)) return { is: 'request' }
  // This comes before the session test, so a `Session` that the project defines itself is followed
  // as a type.
  const found = type?.is === 'named' ? tracer.meanings.find(module, name) : undefined
  if (found?.is === 'type') return { type: found }
  return ofSession.test(name) ? { is: 'session' } : unsure
}

/** What a layer takes of a request: `Option<TypedHeader<Authorization<Bearer>>>`, or `Query<Params>` with a token. */
export function tokenIn({ tracer, code, clues }: Walk, type: Type | undefined): Thing | undefined {
  const isLayer = code.code.parameters.some(
    (one) => one.type?.is === 'named' && /(?:^|::)Next$/.test(one.type.name),
  )
  if (!isLayer || !type) return undefined
  // Serialising the type finds the name at any depth. The quotes ask for a whole name:
  // `headers::Authorization` fits, `AuthorizationError` doesn't.
  if (/"(?:\w+::)*Authorization"/.test(JSON.stringify(type))) {
    clues.asking.add(code)
    clues.reads.push({ place: 'header', name: 'Authorization' })
    return nothing
  }
  if (type.is !== 'named' || !/(?:^|::|\.)Query$/.test(type.name) || !type.of[0]) return undefined
  const meaning = tracer.meanings.of({ type: type.of[0], module: code.scope.module })
  const fields = meaning.is === 'defined' ? meaning.code.fields : []
  // `access_token` and `apikey` fit, `csrf_token` doesn't.
  const token = fields.find(({ name }) => /^(?:(?:access|auth)_)?token$|^api_?key$/.test(name))
  if (!token) return undefined
  clues.asking.add(code)
  clues.reads.push({ place: 'query', name: token.name })
  return { fields: new Map([[token.name, nothing]]) }
}

/** `let jar: CookieJar = parts.extract().await?` */
export const asTyped = (thing: Thing, type: string): Thing =>
  !thing.is && !thing.of && !thing.fields && ofRequest.test(type) ? { is: 'request' } : thing
