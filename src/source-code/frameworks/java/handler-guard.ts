import type { Expression, Field, Mark, Parameter, TypeCode } from '../../code'
import type { Contract, Guard, SignIn } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import { type Located, type Module, oneOf, plainTextOf, type Typed } from '../../program/values'
import { Thrown } from '../../sign-in/anonymous/ends'
import { noToken } from '../../sign-in/anonymous/foreign'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { endWith, wordsIn } from '../../sign-in/anonymous/responses'
import {
  decided,
  isMissing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { Handed, Way } from '../../sign-in/anonymous/way'
import { type Chain, type Outcome, waysThrough } from '../../sign-in/anonymous/ways'
import { signInBy } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { isKept, isKeyHeader } from '../ways-to-sign-in'
import { handedOn } from './anonymous/calls'
import { javaLanguage } from './anonymous/language'
import { handedTo } from './anonymous/requests'
import { nothing, orNothing } from './anonymous/words'
import { resolverFor } from './argument-resolvers'
import { credentialsIn } from './credentials'
import { targetOf } from './filter-outcomes'
import { Sight, type Target } from './sight'
import { sessionCookie, signInOf } from './sign-in'
import { checked, takesErrors } from './told-errors'

// A handler may ask by itself who sends a request, whatever stands before it.

const typeName = ({ type }: Parameter) => (type?.is === 'named' ? type.name : '')
const isOfUser =
  /^(?:Principal|Authentication|\w*AuthenticationToken|Jwt|UserDetails|SecurityContext|SecurityIdentity|JsonWebToken)$/
const marksUser = /^(?:AuthenticationPrincipal|Auth|CurrentUser|LoginUser)$/

const placeIn = ({ name }: Mark): 'header' | 'cookie' | 'query' =>
  /^(?:Request|Rest)?Header(?:Param)?$/.test(name)
    ? 'header'
    : /^(?:Rest)?Cookie(?:Value|Param)?$/.test(name)
      ? 'cookie'
      : 'query'

function nameSaid(way: Way, mark: Mark, module: Module): string | undefined {
  const said = mark.args.find((one) => !one.name || /^(?:value|name)$/.test(one.name))
  return said && plainTextOf(way.tracer.evaluate(said.value, module.scope))
}

/** What a session keeps of who has signed in. */
const isOfPerson = /user|account|member|customer|log_?in|principal|session|token|auth/i

/** `@RequestHeader("Authorization") String token`: without it, Spring refuses the request, unless it may be missing. */
function credentialFor(way: Way, { name, type, marks }: Parameter, module: Module): Thing | undefined {
  const kept = marks.find((one) => one.name === 'SessionAttribute')
  // `@SessionAttribute String userId`: whoever has no session is refused.
  if (kept && isOfPerson.test(name) && !kept.args.some((one) => one.name === 'required')) {
    way.look('cookie', sessionCookie(way.tracer, module.path))
    way.miss()
    throw new Thrown(noToken)
  }
  const mark = marks.find((one) => placeIn(one) !== 'query')
  if (!mark) return undefined
  const place = placeIn(mark)
  const meant = nameSaid(way, mark, module) ?? name
  if (!(place === 'cookie' ? isKept : isKeyHeader).test(meant)) return something
  const found = way.look(place, meant)
  const mayMiss =
    mark.name.endsWith('Param') ||
    (type?.is === 'named' && type.name === 'Optional') ||
    mark.args.some((one) => /^(?:required|defaultValue)$/.test(one.name ?? ''))
  if (mayMiss) return found
  way.miss()
  throw new Thrown(noToken)
}

const binds =
  /^(?:(?:Query|Header|Form|Cookie|Request|Rest)(?:Param|Value|Part|Header)?|Rest(?:Query|Form|Cookie)|CookieValue|RequestParam|Param|Part)$/

interface Sent {
  module: Module
  /** What the body is read into: other objects get their fields from the address. */
  body: Typed | undefined
}

/** A parameter of a request that has signed in, or what its body was read into. */
function sentAs(way: Way, { name, type, marks }: Parameter, { module, body }: Sent): Thing | undefined {
  const typed = type && { type, module }
  const meaning = typed && way.tracer.meanings.of(typed)
  if (meaning?.is === 'defined') return beanOf(way, meaning, type === body?.type)
  // `@ApiParam("Which one?") @QueryParam("id") String id`
  const mark = marks.find((one) => binds.test(one.name))
  const called = (mark && nameSaid(way, mark, module)) ?? name
  const place = mark ? placeIn(mark) : 'query'
  if (type?.is !== 'named') return way.read(place, called)
  if (/^(?:\w*Map|JSONObject|JsonObject|JsonNode|ObjectNode)$/.test(type.name)) return mapOf(way)
  if (/Request$|Response$|Model$/.test(type.name)) return undefined
  const read = way.read(place, called)
  if (hasEmptyDefault({ marks }) && isMissing(read)) return { ...plain(''), isMissed: true }
  return isNeverNull.test(type.name) ? read : orNothing(read)
}

/** `@RequestParam(defaultValue = "") String q`: code may refuse that as well. */
export const hasEmptyDefault = ({ marks }: Pick<Parameter, 'marks'>): boolean =>
  marks.some(({ args }) =>
    args.some(({ name, value }) => name === 'defaultValue' && value.is === 'text' && value.value === ''),
  )

/** Where nothing comes, these aren't null. */
const isNeverNull = /^(?:Optional\w*|List|Set|SortedSet|Collection|Map|MultiValueMap)$/

/** `order.getName()`, where that may not have been sent */
function beanOf(way: Way, { code, module }: Meaning & { is: 'defined' }, isBody: boolean): Thing {
  const { fields, methods } = code
  const put = new Map<string, Thing>()
  const bean: Of<'object'> = objectOf({ '...': unknown }, (name) => {
    // `String getName() { return name == null ? "new" : name; }`, but `Order name(String name)` stands beside a field.
    const isField = fields.some((one) => one.name === name)
    if (methods.some((one) => one.name === name && !(isField && one.parameters.length > 0))) return undefined
    const [, how, start = '', rest] = /^(get|set|is)?([A-Za-z])(\w*)$/.exec(name) ?? []
    const called = how ? `${start.toLowerCase()}${rest}` : name
    const field = fields.find((one) => one.name === called)
    if (!field || (field.value && !isNoneAtFirst(field.value)) || isFilledIn(way, code, module, called))
      return undefined
    if (how === 'set')
      return native(([value = unknown]) => {
        put.set(called, value)
        return unknown
      })
    const sent = () => (handedOn.has(bean) ? unknown : sentIn(way, field, isBody ? fields : undefined))
    const read = () => put.get(called) ?? sent()
    return how ? native(read) : read()
  })
  bean.type = { is: 'type', code, module, statics: new Map() }
  return bean
}

/** `params.get("name")`, of a body or a query that may hold anything */
function mapOf(way: Way): Thing {
  const read = (name: Thing = unknown) => way.read('body', textIn(name))
  const get = native(([name]) => orNothing(read(name)))
  return objectOf(
    {
      containsKey: native(([name]) => (isMissing(read(name)) ? decided(false) : unknown)),
      getOrDefault: native(([name, usual = unknown]) => (isMissing(read(name)) ? usual : unknown)),
      '...': unknown,
    },
    (name) => (/^get(?!Class|OrDefault)/.test(name) ? get : undefined),
  )
}

/** `record Part(Integer page) { Part { if (page == null) page = 0; } }` */
const isFilledIn = ({ tracer }: Way, { methods }: TypeCode, { path }: Module, name: string): boolean =>
  methods.some((one) => {
    if (one.name !== 'constructor' || !/^\w+$/.test(name)) return false
    const source = tracer.program.excerpt(path, one.line, one.lastLine)
    return new RegExp(`\\b${name}\\s*==\\s*null\\b[^;]*\\b${name}\\s*=(?!=)`).test(source)
  })

/** `new ArrayList<>()` */
const isNoneAtFirst = (value: Expression): boolean =>
  value.is === 'call' &&
  value.makes === true &&
  value.args.length === 0 &&
  value.to.is === 'name' &&
  /(?:List|Set|Map)$/.test(value.to.name)

function sentIn(way: Way, { name, type, value }: Field, fields: readonly Field[] | undefined): Thing {
  const read = way.read('body', name, fields)
  if (value) return read
  if (!isMissing(read) || type?.is !== 'named' || !/^[a-z]+$/.test(type.name)) return orNothing(read)
  return { is: 'plain', value: type.name === 'boolean' ? false : 0, isMissed: true }
}

/** The arguments of a handler, where an anonymous request is correct in all else. */
function argumentsFor(
  way: Way,
  handler: Located<'function'>,
  usual: Handed,
  body: Typed | undefined,
): Thing[] {
  const given = usual.args(handler, unknown)
  const { module } = handler.scope
  let errors: Thing = something
  return handler.code.parameters.map((parameter, index) => {
    if (takesErrors(parameter)) return errors
    const isUser =
      isOfUser.test(typeName(parameter)) ||
      parameter.marks.some((one) => marksUser.test(one.name)) ||
      resolverFor(way.tracer, module.path, parameter)?.isOfUser === true
    if (isUser && way.incomplete) return something
    if (isUser) {
      way.look('user', '')
      return typeName(parameter) === 'SecurityContext' ? given[index]! : nothing
    }
    const sent = way.incomplete
      ? sentAs(way, parameter, { module, body })
      : credentialFor(way, parameter, module)
    const one = sent ?? given[index]!
    errors = checked(way, one, handler, parameter)
    return one
  })
}

const known = new WeakMap<Contract, Guard>()

/** What a handler does with an anonymous request that reaches it. */
export function handlerGuard(reading: Reading): Guard {
  const { contract, route } = reading
  const before = known.get(contract)
  if (before) return before
  const handler = oneOf(route.handlers.at(-1))
  const found: Guard = handler.is === 'function' ? guardIn(reading, handler) : { does: 'unknown' }
  known.set(contract, found)
  return found
}

/** So many execution paths that look for no user are like all others. */
const enoughWays = 8

/** A handler on its own, without what stands before it. */
export function handlerAlone(reading: Reading, handler: Located<'function'>): Chain {
  const { tracer, route, contract } = reading
  const target: Target = targetOf(reading)
  const sight = new Sight(target)
  return {
    language: javaLanguage(signInOf(tracer, route.module.path)),
    handOver: (way) => {
      const handed = handedTo(way, handler, sight)
      return {
        request: handed.request,
        args: (to) => argumentsFor(way, to, handed, contract.body.typed),
        answer: (given) => endWith(way, given),
      }
    },
    asked: target,
    functions: [handler],
    hasHandler: true,
  }
}

/** `return user == null ? "Sign in first" : "…"` */
const asksToSignIn = /\b(?:sign|log)[-_ ]?in\b|auth/i

function guardIn(reading: Reading, handler: Located<'function'>): Guard {
  const { tracer } = reading
  const chain = handlerAlone(reading, handler)
  const { language } = chain
  const looksAt = ({ way }: Outcome) => way.looked.length > 0
  const ways = waysThrough(tracer, chain, (_, all) => all.length === enoughWays && !all.some(looksAt))
  const looks = ways.some(looksAt)
  if (looks) {
    const guard = judgeHandler(tracer, language, ways)
    // Without a user, other errors may have other causes, unless nothing was decided since: `user.getName()`.
    const isRefused = ways.every(
      ({ how, status, way }) => /^40[13]$/.test(status ?? '') || (how === 'refused' && way.isForWho),
    )
    // `@RequestHeader("Authorization") String token` is read before any of its code says what that holds.
    const isUntold = guard.by?.scheme.name === 'Authorization'
    if (guard.does === 'asks' && isRefused)
      return { ...guard, ...(isUntold && { by: credentialsOf(reading) ?? guard.by }) }
    // `who.isUserInRole("staff") ? all : shown`
    const isAnswered = ways.every(
      ({ how, way, value }) =>
        how === 'answered' &&
        (way.taken.length > 0 || way.missedAfter !== undefined) &&
        way.looked.every(({ place }) => place === 'user') &&
        !way.isShown &&
        !way.isUnsure &&
        !asksToSignIn.test(wordsIn(value)),
    )
    return { does: isAnswered && !ways.isCut ? 'answers' : 'unknown' }
  }
  // Its words speak of users, but none of them is the one who asks.
  const isRead =
    ways.some(({ how }) => how === 'answered') &&
    ways.every(({ how, way }) => how !== 'open' && !way.isShown && !way.isUnsure)
  return { does: isRead ? 'answers' : 'unknown' }
}

/** What a handler reads in the header for it, by its words. */
function credentialsOf({ tracer, route }: Reading): SignIn | undefined {
  const handler = oneOf(route.handlers.at(-1))
  if (handler.is !== 'function') return undefined
  const { path } = route.module
  const source = tracer.program.excerpt(path, handler.code.line, handler.code.lastLine)
  return /"Basic\b/.test(source) ? signInBy('basicAuth') : credentialsIn(tracer, path, source)
}

/** `logout(@RequestHeader(value = AUTHORIZATION, required = false) String token)` ends that token, where anybody may call it. */
export function optionalSignIn(reading: Reading): Guard | undefined {
  const [, sent] = [...reading.contract.header.members].find(([name]) => /^authorization$/i.test(name)) ?? []
  const by = sent && !sent.required ? credentialsOf(reading) : undefined
  return by && { does: 'asks some', by }
}
