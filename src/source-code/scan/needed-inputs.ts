import type { Field } from '../code'
import { isKeyHeader } from '../frameworks/ways-to-sign-in'
import type { Contract } from '../program/contract'
import { fieldsIn } from '../program/meanings'
import type { Tracing } from '../program/natives'
import type { Thing } from '../sign-in/anonymous/things'
import type { Incomplete } from '../sign-in/anonymous/way'
import {
  beside,
  type Chain,
  handlers,
  type Outcome,
  type Outcomes,
  waysWithout,
} from '../sign-in/anonymous/ways'
import { usualHeaders } from './usual-headers'

// An input is needed if no request without it succeeds: the handler is followed without it, along each execution path.

/** A form with more fields is mostly checked field by field, and the first of them show that. */
const mostSuspects = 16

/** Notes that an input is needed, by its name and its place. */
type Open = Map<string, () => void>

const keyOf = (place: string, name: string): string =>
  `${place} ${place === 'header' ? name.toLowerCase() : name}`

/** The inputs of which the code hasn't said yet whether they may be left out. */
function openInputs(
  { query, header, body, needed }: Contract,
  fields: readonly Field[],
  { isForAll }: Chain,
): Open {
  const open: Open = new Map()
  // Middleware that only cleans or logs what else there is requires none of it.
  const places = isForAll ? { header } : { query, header, body }
  // `auth(request.headers)` only says that these are headers.
  for (const [place, { typed, members }] of Object.entries(places))
    for (const [name, input] of typed && place !== 'header' ? [] : members) {
      const isAside = place === 'header' && (usualHeaders.test(name) || isKeyHeader.test(name))
      if ((input.required !== undefined && !input.isTested) || isAside) continue
      open.set(keyOf(place, name), () => {
        input.required = true
      })
    }
  for (const { name } of isForAll ? [] : fields) {
    if (needed.get(fields)?.has(name)) continue
    open.set(keyOf('field', name), () => needed.set(fields, (needed.get(fields) ?? new Set()).add(name)))
  }
  return open
}

const signsIn = /(?:log_?-?in|sign_?-?in|authenticate|(?:access_?-?)?tokens?|sessions?)\/?$/i
const isPassword = /^(?:password|passwd|pwd)$/i
/** Who comes from elsewhere, or with a letter that was sent, brings no password. */
const isOtherWay = /^(?:idp|oidc|oauth|saml|sso|passkey|magic_?link|e?mail_?code)/i
const isPerson = /^(?:e-?mail|user(?:_?name)?|login|identifier)$/i

/** Nobody signs in without a password, or without saying who it is for. */
function noteCredentials({ method, body, needed }: Contract, path: string, fields: readonly Field[]): void {
  if (method !== 'POST' || !signsIn.test(path)) return
  const names = body.typed ? fields.map(({ name }) => name) : [...body.members.keys()]
  const asked = [isPassword, isPerson].map((one) => names.filter((name) => one.test(name)))
  if (names.some((name) => isOtherWay.test(name))) return
  // Where either a name or an address will do, none of them is needed by itself.
  if (asked.some(({ length }) => length !== 1)) return
  for (const name of asked.flat())
    if (body.typed) needed.set(fields, (needed.get(fields) ?? new Set()).add(name))
    else body.get(name).required = true
}

/** `if (request.path === '/shops') next()`: what middleware asks for at other addresses is no input of this one. */
function forgetUnasked(tracer: Tracing, contract: Contract): void {
  const before = beside.get(contract)?.filter(({ isForAll }) => isForAll) ?? []
  if (contract.headersByAddress.size === 0 || before.length === 0) return
  const read = new Set<string>()
  const incomplete: Incomplete = {
    lacks(place, name) {
      read.add(keyOf(place, name))
      return false
    },
  }
  for (const one of before) {
    const ways = waysWithout(tracer, { ...one, incomplete }, () => false)
    if (ways.isCut || ways.some(({ how }) => how === 'open')) return
  }
  for (const name of contract.headersByAddress)
    if (!read.has(keyOf('header', name))) contract.header.members.delete(name)
}

export function noteNeeded(tracer: Tracing, contract: Contract, path: string): void {
  forgetUnasked(tracer, contract)
  const { typed } = contract.body
  const fields = (typed && fieldsIn(tracer.meanings.of(typed))) ?? []
  noteCredentials(contract, path, fields)
  for (const one of [handlers.get(contract), ...(beside.get(contract) ?? [])])
    if (one) noteWithout(tracer, contract, one, fields)
}

function noteWithout(tracer: Tracing, contract: Contract, handler: Chain, fields: readonly Field[]): void {
  const open = openInputs(contract, fields, handler)
  if (open.size === 0) return
  const read = new Set<string>()
  const without = (isLeftOut: (key: string) => boolean): Incomplete => ({
    lacks(place, name, of) {
      // What a form brings may stand in the address as well.
      const places = of ? ['field'] : place === 'header' || place === 'cookie' ? [place] : ['query', 'body']
      const key = places.map((one) => keyOf(one, name)).find((one) => open.has(one))
      if (key === undefined || (of && of !== fields)) return false
      read.add(key)
      return isLeftOut(key)
    },
  })
  /** Follows such a request until it doesn't fail. */
  const follow = (isLeftOut: (key: string) => boolean) =>
    waysWithout(tracer, { ...handler, incomplete: without(isLeftOut) }, (one) => !isFailed(one))
  // In Go, each call may fail for reasons of its own, and what was left untried may end well.
  const fails = (ways: Outcomes) =>
    failsAlways(ways) && !(ways.isCut && handler.language.hasZeros && !failAtOnce(ways))
  const none = follow(() => true)
  if (!none.every(isFailed)) return
  const whole = follow(() => false)
  const succeeds = whole.filter((one) => !isFailed(one))
  const isAnswered = succeeds.length > 0
  if (!fails(none) && !failsBeside(none, succeeds)) return
  if (!isAnswered && !whole.isCut) return
  for (const suspect of [...read].slice(0, mostSuspects)) {
    const ways = follow((key) => key === suspect)
    // Where no request was seen to succeed, only an error that follows at once is the fault of what is missing.
    const isItsFault = isAnswered || ways.every(({ how, way }) => how === 'refused' && way.isForWho)
    // `if !settings.HasRoles { user.Role = Admin }`: what comes then may fail for other reasons.
    const isFilled = ways.some(({ way }) => way.filled.has(suspect.slice(suspect.indexOf(' ') + 1)))
    if ((fails(ways) || failsBeside(ways, succeeds)) && isItsFault && !isFilled) open.get(suspect)!()
  }
}

/** Where so many execution paths fail for what is missing, those that weren't tried hardly end well. */
const enough = 6

/** Whether no execution path ends well, and what is missing has decided that. */
function failsAlways(ways: Outcomes): boolean {
  const ofMissing = ways.filter(({ way }) => way.missedAfter !== undefined).length
  return ways.every(isFailed) && ofMissing >= (ways.isCut ? enough : 1)
}

/** Where all fail that were tried, one of them does so for what is missing, on the very way on which whole requests succeed. */
const failsBeside = (ways: Outcomes, succeeds: readonly Outcome[]): boolean =>
  ways.every(isFailed) &&
  ways.some(
    ({ way: { missedAfter, taken } }) =>
      missedAfter !== undefined &&
      succeeds.some(({ way }) => taken.every((decision, at) => way.taken[at] === decision)),
  )

/** `if order.Name == "" { fail(w, 400); return }`: nothing else was decided after what is missing. */
const failAtOnce = (ways: Outcomes): boolean =>
  ways.every(
    ({ how, status, way }) =>
      way.missedAfter === undefined ||
      (how === 'refused' && /^4(?:00|22)$/.test(status ?? '') && way.taken.length <= way.missedAfter + 1),
  )

/** To lead elsewhere is no failure: `if (!request.query.old) response.redirect('/new')` */
const isFailed = ({ how, status, value }: Outcome): boolean =>
  how === 'refused' || /^[45]/.test(status ?? '') || (how === 'answered' && saysFailure(value))

const saysWhether = /^(?:success|ok|is_?ok)$/i
const saysHow = /^(?:status|result)$/i
const saysError = /^err(?:or)?$/i
/** Codes of what went well: 0, '00000', 200, 20000, 'SUCCESS' */
const isFine = /^(?:0+|2\d\d(?:00)?|ok|succe\w+|undefined|null)$/i
const saysCode = /^(?:(?:result|res(?:p(?:onse)?)?|rsp|ret(?:urn)?|status|err(?:or)?|biz)_?)?code$|^err_?no$/i

/** `{ success: false, message: 'Which?' }`, whatever the status */
function saysFailure(value: Thing | undefined): boolean {
  const said = value?.is === 'object' ? (value.members.get('said') ?? value) : undefined
  if (said?.is !== 'object') return false
  return [...said.members].some(([name, one]) => {
    if (one.is !== 'plain') return false
    if (saysWhether.test(name)) return one.value === false
    if (saysHow.test(name)) return /^(?:error|fail\w*)$/i.test(String(one.value))
    // `{ error: 'Which?' }`, where others have `{ error: null }`
    if (saysError.test(name)) return one.value === true || (typeof one.value === 'string' && one.value !== '')
    return saysCode.test(name) && !isFine.test(String(one.value))
  })
}
