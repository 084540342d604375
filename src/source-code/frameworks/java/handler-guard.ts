import type { Field, Parameter } from '../../code'
import type { Contract, Guard } from '../../program/contract'
import { fieldsIn } from '../../program/meanings'
import { type Located, type Module, oneOf, plainTextOf } from '../../program/values'
import { Thrown } from '../../sign-in/anonymous/ends'
import { noToken } from '../../sign-in/anonymous/foreign'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { endWith } from '../../sign-in/anonymous/responses'
import { native, objectOf, plain, something, type Thing, unknown } from '../../sign-in/anonymous/things'
import type { Handed, Way } from '../../sign-in/anonymous/way'
import { type Chain, type Outcome, waysThrough } from '../../sign-in/anonymous/ways'
import type { Reading } from '../routes'
import { isKept, isKeyHeader } from '../ways-to-sign-in'
import { handedTo, javaLanguage, noUser, type Target } from './anonymous'
import { targetOf } from './filter-outcomes'
import { speaksOfUser } from './own-checks'
import { signInOf } from './sign-in'

// A handler may ask by itself who sends a request, whatever stands before it.

const typeName = ({ type }: Parameter) => (type?.is === 'named' ? type.name : '')
const isOfUser =
  /^(?:Principal|Authentication|\w*AuthenticationToken|Jwt|UserDetails|SecurityContext|SecurityIdentity|JsonWebToken)$/
const marksUser = /^(?:AuthenticationPrincipal|Auth|CurrentUser|LoginUser)$/

/** `@RequestHeader("Authorization") String token`: without it, Spring refuses the request, unless it may be missing. */
function credentialFor(way: Way, { name, type, marks }: Parameter): Thing | undefined {
  const mark = marks.find((one) => /^(?:Request)?Header(?:Param)?$|^Cookie(?:Value|Param)$/.test(one.name))
  if (!mark) return undefined
  const place = mark.name.startsWith('Cookie') ? 'cookie' : 'header'
  const said = mark.args.find((one) => !one.name || /^(?:value|name)$/.test(one.name))
  const text = said && plainTextOf(way.tracer.evaluate(said.value, way.module.scope))
  const meant = text ?? name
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

/** A parameter of a request that has signed in, or what its body was read into. */
function sentAs(way: Way, { name, type, marks }: Parameter, module: Module): Thing | undefined {
  const typed = type && { type, module }
  const fields = typed && fieldsIn(way.tracer.meanings.of(typed))
  if (fields) return beanOf(way, fields)
  const said = marks
    .flatMap(({ args }) => args)
    .find((one) => one.value.is === 'text' && (!one.name || /^(?:value|name)$/.test(one.name)))
  const called = said?.value.is === 'text' ? said.value.value : name
  return type?.is === 'named' && /Request$|Response$|Model$/.test(type.name)
    ? undefined
    : way.read('query', called)
}

/** `order.getName()`, where that may not have been sent */
function beanOf(way: Way, fields: readonly Field[]): Thing {
  const put = new Map<string, Thing>()
  return objectOf({ '...': unknown }, (name) => {
    const [, how, start = '', rest] = /^(get|set|is)?([A-Za-z])(\w*)$/.exec(name) ?? []
    const called = how ? `${start.toLowerCase()}${rest}` : name
    if (!fields.some((one) => one.name === called)) return undefined
    if (how === 'set')
      return native(([value = unknown]) => {
        put.set(called, value)
        return unknown
      })
    const read = () => put.get(called) ?? way.read('body', called, fields)
    return how ? native(read) : read()
  })
}

const noErrors = objectOf({ hasErrors: native(() => plain(false)), '...': unknown })

/** The arguments of a handler, where an anonymous request is correct in all else. */
function argumentsFor(way: Way, handler: Located<'function'>, usual: Handed): Thing[] {
  const given = usual.args(handler, unknown)
  return handler.code.parameters.map((parameter, index) => {
    const isUser =
      isOfUser.test(typeName(parameter)) || parameter.marks.some((one) => marksUser.test(one.name))
    if (isUser) {
      way.look('user', '')
      return typeName(parameter) === 'SecurityContext' ? given[index]! : noUser
    }
    // `BindingResult result` has no errors.
    if (/^(?:BindingResult|Errors)$/.test(typeName(parameter))) return noErrors
    if (way.incomplete) return sentAs(way, parameter, handler.scope.module) ?? given[index]!
    return credentialFor(way, parameter) ?? given[index]!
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
  const { tracer, route } = reading
  const target: Target = targetOf(reading)
  const sight = { isOfAddress: false, isOfHandler: false }
  return {
    language: javaLanguage(signInOf(tracer, route.module.path)),
    handOver: (way) => {
      const handed = handedTo(way, handler, target, sight)
      return {
        request: handed.request,
        args: (to) => argumentsFor(way, to, handed),
        answer: (given) => endWith(way, given),
      }
    },
    asked: target,
    functions: [handler],
    hasHandler: true,
  }
}

function guardIn(reading: Reading, handler: Located<'function'>): Guard {
  const { tracer } = reading
  const chain = handlerAlone(reading, handler)
  const { language } = chain
  const looksAt = ({ way }: Outcome) => way.looked.length > 0
  const ways = waysThrough(tracer, chain, (_, all) => all.length === enoughWays && !all.some(looksAt))
  const looks = ways.some(looksAt)
  if (looks) {
    const guard = judgeHandler(tracer, language, ways)
    // Without a user, other errors may have other causes.
    const isRefused = ways.every(({ status }) => /^40[13]$/.test(status ?? ''))
    return guard.does === 'asks' && isRefused ? guard : { does: 'unknown' }
  }
  // Its words speak of users, but none of them is the one who asks.
  const isRead =
    ways.some(({ how }) => how === 'answered') &&
    ways.every(({ how, way }) => how !== 'open' && !way.isShown && !way.isUnsure)
  return { does: isRead ? 'answers' : 'unknown' }
}

/** Whether a handler, or what it calls, may refuse whoever has not signed in. */
export const mayAskItself = (reading: Reading): boolean =>
  speaksOfUser(reading) && handlerGuard(reading).does !== 'answers'

/** Notes the sign-in that a handler asks for by itself, where nothing before it does. */
export function noteOwnSignIn(reading: Reading): void {
  const { contract } = reading
  if (contract.security.size > 0 || !speaksOfUser(reading)) return
  const guard = handlerGuard(reading)
  if (guard.does !== 'asks') return
  contract.isOpen = false
  contract.guards.push(guard)
}
