import type { Contract } from '../../program/contract'
import type { Knowledge, Native, Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  allOf,
  type Located,
  type Module,
  oneOf,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { asksOthers, refusal } from '../../sign-in/refusing'
import { each } from '../../types/basics'
import type { Reading } from '../routes'

// Who may come in, in Rust: handlers ask for a type that reads itself from a request, or something lies around them.

/** Errors are named for what is wrong: `Error::InvalidSession`, `WebError::Authorization("…")`. */
const refuses = new RegExp(
  `${refusal.source}|\\bauth\\w*::|::(?:authoriz|authentic|unauth|not_?logged|(?:invalid|missing|no)_?(?:session|token|credential|auth))`,
  'i',
)

/** The text of a function; where a macro wrote it, that of the macro. */
export function textOfCode({ program }: Tracing, { code, scope }: Located<'function'>): string {
  const { path } = scope.module
  const own = program.excerpt(path, code.line, code.lastLine)
  const name = /^\s*(?:\w+::)*(\w+)!/.exec(own)?.[1]
  const { source = '' } = (name && program.macro(name, path)) || {}
  const start = source.search(new RegExp(`\\bmacro_rules!\\s*${name}\\b`))
  return start < 0 ? own : source.slice(start, source.indexOf('\n}', start))
}

/** The last one is for those who document the program. */
const reading = ['from_request_parts', 'from_request', 'from_request_input']
const asksOther =
  /\b(\w+)(?:::<[^>]*>)?::from_request(?:_parts)?\(|\b(?:guard|extract)::<(?:\w+::)*(\w+)[^>]*>\(/g

/** How a type of the project reads itself from a request, and what those do that it asks. */
export function readersOf(tracer: Tracing, type: Located<'type'>, depth = 0): Located<'function'>[] {
  const { code, module } = type
  const own = reading.flatMap((name) => {
    const method = tracer.member(type, name, module)
    return method.is === 'function' && method.code.name === name ? [method] : []
  })
  const others = own.flatMap((method) =>
    [...textOfCode(tracer, method).matchAll(asksOther)].flatMap(([, one, other]) => {
      const found = tracer.meanings.find(method.scope.module, (one ?? other)!)
      const isOther = found?.is === 'type' && found.code !== code && depth < 4
      return isOther ? readersOf(tracer, found, depth + 1) : []
    }),
  )
  return [...own, ...others]
}

const asks =
  /^(?!.*[cx]srf).*(?:auth|api_?key|jwt|token|session|log_?in|signed|guard|protect|require|admin|permission|role)/i
const looksAtPeople = /authorization|\bbearer\b|\bjwt|session|cookie|\busers?\b|claims/i
/** Code with these words may refuse requests in what it calls. */
const mayRefuse = /auth(?!or)|token|session|api_?key|claims/i

/** A layer puts the user of a request into its extensions, and refuses nothing. */
const signedInBefore = new Noted<Module>()
const fillsExtensions = /\bextensions_mut\(\)\s*\.insert\(/
/** `request.extensions().get::<User>().cloned().ok_or(…)`: a handler that takes this type needs a user there. */
const asksExtensions = /\bextensions(?:\(\))?\s*\.get::<[\s\S]*\b(?:Err\(|ok_or)/

const textOf = ({ program }: Tracing, { path }: Module): string =>
  program.excerpt(path, 1, Number.POSITIVE_INFINITY)

/** Notes how requests are authenticated by an extractor that refuses anonymous ones. */
export function noteReaders(
  { tracer, contract }: Reading,
  name: string,
  readers: readonly Located<'function'>[],
): void {
  const [first] = readers
  const words = readers.map((one) => textOfCode(tracer, one)).join('\n')
  if (!first) return
  const layer = asksExtensions.test(words) && signedInBefore.in(tracer)
  if (layer) noteHow(tracer, contract, textOf(tracer, layer), layer)
  else if (refuses.test(words) && (asks.test(name) || looksAtPeople.test(words)))
    noteHow(tracer, contract, words, first.scope.module)
  else if (
    refuses.test(words) ||
    mayRefuse.test(name + words) ||
    readers.some((one) => asksOthers(tracer, one))
  )
    contract.isWatched = true
}

const described = /\bApiKey\s*\{\s*name:\s*"([\w-]+)"[^}]*?location:\s*"(header|cookie)"/
const keyRead =
  /\b(cookies?|jar)?(?:\(\))?\s*\.(?:get|get_one|get_private|cookie)\(\s*(?:"([\w.-]*(?:key|token|session|auth|jwt|sid)[\w.-]*)"|((?:\w+::)*[A-Z][A-Z_]*(?:KEY|TOKEN|SESSION|AUTH|COOKIE)\w*))/gi

/** How requests are authenticated, as the code that checks them says. */
function noteHow(tracer: Tracing, contract: Contract, words: string, module: Module): void {
  if (contract.security.size > 0) return
  const nearby = textOf(tracer, module)
  for (const text of [words, nearby]) {
    if (bySession.test(text) && !/\bbearer\b/i.test(text)) {
      contract.signedInWith('cookie', sessionName.in(tracer) ?? 'id')
      return
    }
    const [, key, place] = described.exec(text) ?? keyIn(tracer, text, module)
    if (key) contract.signedInWith(place === 'cookie' ? place : 'header', key)
    else if (/\bbearer\b|\bjwt/i.test(text)) contract.signedIn('bearerAuth')
    else if (/\bbasic\b/i.test(text)) contract.signedIn('basicAuth')
    if (contract.security.size > 0) return
  }
  contract.gaps.add('auth-unknown')
}

/** `request.get_session()`, `session.get::<Uuid>("user")`: the user is known by a cookie. */
const bySession = /\.get_session\(\)|\bsession\s*\.get(?:::<[^>]*>)?\(/
const sessionName = new Noted<string>()

/** `SessionMiddleware::builder(store, key).cookie_name("shop")`, where it is not called `id`. */
const nameSession: Native = ({ tracer, self, args }) => {
  const name = plainTextOf(args[0])
  if (name && self?.is === 'outside' && /session/i.test(self.path)) sessionName.set(tracer, name)
  return self
}
export const rustSessions: Knowledge['calls'] = each('any.cookie_name any.with_name', nameSession)

/** `jar.get("session")`, `headers().get(API_KEY)`; a bearer's token says more. */
function keyIn(tracer: Tracing, text: string, module: Module): (string | undefined)[] {
  if (/\bbearer\b/i.test(text)) return []
  for (const [whole, jar, said, constant] of text.matchAll(keyRead)) {
    const name = said ?? plainTextOf(tracer.names.find(module, constant!.split('::').at(-1)!, 'value'))
    if (name) return [whole, name, jar || whole.includes('.cookie(') ? 'cookie' : 'header']
  }
  return []
}

/** `Condition::from_option(auth.map(|one| HttpAuthentication::bearer(one)))` */
function* partsOf(tracer: Tracing, value: Value, module: Module, depth = 0): Generator<Value> {
  yield value
  // `Extension(oauth_handler)` only has something at hand.
  const isWay = value.is === 'outside' && value.data === undefined && !value.path.endsWith('Extension()')
  if (!isWay || depth > 3) return
  for (const arg of value.args ?? []) {
    const one = oneOf(arg)
    const made =
      one.is === 'function' && value.path.endsWith('map()') ? tracer.call(one, [unknown], module) : one
    for (const part of allOf(made)) yield* partsOf(tracer, part, module, depth + 1)
  }
}

/** What lies around handlers, and sends people away. */
export function noteLayers({ tracer, contract, guards, route, path }: Reading): void {
  for (const guard of [...guards, ...route.handlers.slice(0, -1)]) {
    for (const part of partsOf(tracer, oneOf(guard), route.module)) noteLayer(tracer, contract, part, path)
  }
}

/** `if !auth_enabled || is_free(path) { pass }`: only some programs ask. */
const dependsOnSetting = /!\s*(?:\w+\.)*(?:\w*enabled?_?\w*auth|\w*auth\w*_?enabled?)\w*\b(?!\()/

function noteLayer(tracer: Tracing, contract: Contract, value: Value, path: string): void {
  if (value.is === 'outside') {
    if (value.path === 'sign-in') contract.signedIn(value.data as 'bearerAuth' | 'basicAuth')
    else if (/jwt|header\w*\.bearer\b/i.test(value.path)) contract.signedIn('bearerAuth')
    else if (/header\w*\.basic\b/i.test(value.path)) contract.signedIn('basicAuth')
    return
  }
  if (value.is === 'function') {
    const words = textOfCode(tracer, value)
    const isToAsk = asks.test(value.code.name) || /authorization|\bbearer\b/i.test(words)
    if (isToAsk && refuses.test(words)) noteHow(tracer, contract, words, value.scope.module)
    else if (isToAsk || refuses.test(words) || asksOthers(tracer, value)) contract.isWatched = true
    return
  }
  const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  const type = value.is === 'type' ? value : meaning?.is === 'defined' ? meaning : undefined
  if (!type || !asks.test(type.code.name)) return
  // Its work stands beside it.
  const words = textOf(tracer, type.module).replace(/^use [^;]*;/gm, '')
  const isSure = !dependsOnSetting.test(words) && !words.includes(`"${path}"`)
  if (refuses.test(words) && isSure) noteHow(tracer, contract, words, type.module)
  else if (fillsExtensions.test(words) && !refuses.test(words)) signedInBefore.set(tracer, type.module)
  else contract.isWatched = true
}
