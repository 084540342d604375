import type { JsonObject } from '../../../base/record'
import { type Expression, type FunctionCode, named, type Type } from '../../code'
import { Contract, type SignIn } from '../../program/contract'
import type { Native, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  allOf,
  type Located,
  plainTextOf,
  type Typed,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { signInBy, signInWithCookie, signInWithHeader, signInWithQuery } from '../../sign-in/sign-ins'
import { markOf } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { DocumentedAnswer } from '../documented-answers'
import { statusNamed } from '../status'
import { shortName } from './words'

// What programs document with utoipa: `#[utoipa::path(get, security(("token" = [])))]`.

const noted = new Noted<Map<string, SignIn>>()

/** `components.add_security_scheme("token", SecurityScheme::Http(…))` */
export const addScheme: Native = ({ tracer, args: [name, scheme] }) => {
  const [called, way] = [textOf(name), wayIn(scheme)]
  if (called && way) noted.in(tracer)?.set(called, way)
  return unknown
}

function wayIn(scheme: Value | undefined): SignIn | undefined {
  const parts = partsOf(scheme)
  const says = (name: RegExp) => parts.some((one) => one.is === 'outside' && name.test(one.path))
  if (says(/\bHttpAuthScheme\.Bearer$/)) return signInBy('bearerAuth')
  if (says(/\bHttpAuthScheme\.Basic$/)) return signInBy('basicAuth')
  const key = parts.flatMap((one) => (one.is === 'text' ? (plainTextOf(one) ?? []) : []))[0]
  if (!key) return undefined
  if (says(/\bApiKey\.Header\b/)) return signInWithHeader(key)
  if (says(/\bApiKey\.Cookie\b/)) return signInWithCookie(key)
  return says(/\bApiKey\.Query\b/) ? signInWithQuery(key) : undefined
}

/** `ApiKey::Header(ApiKeyValue::new("X-Key"))`, with all that it is made of */
const partsOf = (value: Value | undefined): Value[] =>
  allOf(value).flatMap((one) =>
    one.is === 'outside' ? [one, ...partsOf(one.self), ...(one.args ?? []).flatMap(partsOf)] : [one],
  )

/** The ways to sign in that a program describes, by the names that it gives them. */
const schemesOf = once((tracer: Tracing): Map<string, SignIn> => {
  const { program, contract, thrown } = tracer
  const found = new Map<string, SignIn>()
  noted.set(tracer, found)
  tracer.contract = new Contract()
  for (const path of program.paths) {
    if (!path.endsWith('.rs')) continue
    const isTold = /\badd_security_scheme\(/.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    const module = isTold ? program.module(path) : undefined
    for (const type of module?.types.values() ?? []) {
      const modify = tracer.member(type, 'modify', type.module)
      if (modify.is === 'function') tracer.call(modify, [unknown], type.module)
    }
  }
  tracer.contract = contract
  tracer.thrown = thrown
  return found
})

/** What the documentation of a handler says there: `#[utoipa::path(get, params(Paging))]` */
const saidIn = ({ marks }: FunctionCode, part: string) =>
  marks
    .filter(({ name }) => name === 'path')
    .flatMap(({ args }) => args.map(({ value }) => value))
    .flatMap((one) => (one.is === 'call' && one.to.is === 'name' && one.to.name === part ? one.args : []))

/** The types whose fields are parameters: `params(("id" = i64, Path), Paging)`. Mostly, the query has them. */
export const documentedParameters = (code: FunctionCode): Type[] =>
  saidIn(code, 'params').flatMap(({ value }) =>
    value.is === 'name' ? named(value.name) : value.is === 'type' ? value.type : [],
  )

/** What it says of the answers: `responses((status = 404, body = Problem), Forbidden)` */
export function documentedAnswers(tracer: Tracing, { code, scope }: Located<'function'>): DocumentedAnswer[] {
  const schemaOf = (typed: Typed) => schemasOf(tracer).ofType(typed)
  return saidIn(code, 'responses').flatMap(({ value }) => {
    if (value.is === 'object') {
      const said = new Map(
        value.entries.flatMap((one) => (one.key?.is === 'text' ? [[one.key.value, one.value] as const] : [])),
      )
      const body = said.get('body')
      const type = body?.is === 'typed' ? body.type : undefined
      return answerIn(said, type && schemaOf({ type, module: scope.module }), shortName(type)) ?? []
    }
    // `#[derive(IntoResponses)] enum Forbidden { #[response(status = 403)] Forbidden(Problem) }`
    const type = value.is === 'name' ? named(value.name) : value.is === 'typed' ? value.type : undefined
    const meaning = type && tracer.meanings.of({ type, module: scope.module })
    if (meaning?.is !== 'defined') return []
    const { code: own, module } = meaning
    return (own.sort === 'enum' ? own.fields : [own]).flatMap((one) => {
      const args = markOf(one, 'response')?.args ?? []
      const said = new Map(args.flatMap(({ name, value: each }) => (name ? [[name, each] as const] : [])))
      const held = 'methods' in one ? named(own.name) : one.type
      return answerIn(said, held && schemaOf({ type: held, module }), shortName(held)) ?? []
    })
  })
}

function answerIn(
  said: ReadonlyMap<string, Expression>,
  schema: JsonObject | undefined,
  type: string,
): DocumentedAnswer | undefined {
  const textOf = (name: string) => {
    const one = said.get(name)
    return one?.is === 'text' ? one.value : undefined
  }
  const status = said.get('status')
  const code =
    status?.is === 'constant'
      ? String(status.value)
      : status?.is === 'name' || status?.is === 'member'
        ? statusNamed(status.name)
        : undefined
  if (!code) return undefined
  const mediaType = textOf('content_type') ?? (/^(?:String|str)$/.test(type) ? 'text/plain' : undefined)
  return { status: code, description: textOf('description'), schema, mediaType }
}

/** How people sign in, as the documentation of a handler says. */
export function documentedSignIns(tracer: Tracing, code: FunctionCode): SignIn[] {
  const names = saidIn(code, 'security').map(({ value }) => {
    const [only, another] = value.is === 'object' ? value.entries : []
    return only?.key?.is === 'text' && !another ? only.key.value : undefined
  })
  const ways = names.map((name) => (name ? schemesOf(tracer)?.get(name) : undefined))
  // `security((), ("token" = []))` lets others in, too.
  return ways.every((one) => one !== undefined) ? ways : []
}
