import type { Contract, Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  allOf,
  isFalse,
  isTrue,
  type Located,
  type Outside,
  oneOf,
  outside,
  type Value,
} from '../../program/values'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { isHarmless } from '../../sign-in/names'
import { signInWithCookie } from '../../sign-in/sign-ins'
import { showAddress } from '../addresses-seen'
import type { Marked, Marks } from '../marks'
import type { Reading } from '../routes'
import { statusOfError } from '../status'
import { isKept, isKeyHeader, keyParameter, readsWho, signInAs } from '../ways-to-sign-in'
import { partsOf } from './nest-apps'
import { context, decoratedBy, showMetadata } from './nest-metadata'
import { middlewareFor } from './nest-middleware'
import { passportGuard } from './nest-passport'

// What stands before a handler, and what each of those does with an anonymous request: middleware first, then the guards
// of the whole program, of a class and of its method.

const steps = 3000

export function noteGuards(reading: Reading, marks: Marks, type: Marked, code: Marked): void {
  const { tracer, contract, path } = reading
  const [ofType, ofCode] = [type, code].map((one) => decoratedBy(tracer, marks, one)) as [
    ReturnType<typeof decoratedBy>,
    ReturnType<typeof decoratedBy>,
  ]
  showMetadata(tracer, ofCode, ofType)
  showAddress(reading, path)
  const { guards = [] } = partsOf(tracer).around.get(type as never) ?? {}
  for (const one of middlewareFor(tracer, type as never, path))
    contract.guards.push(middlewareFact(reading, one))
  const ofAll = ofType.isOpen || ofCode.isOpen ? [] : guards
  for (const one of [...ofAll, ...ofType.guards, ...ofCode.guards])
    contract.guards.push(...guardFacts(reading, one))
  contract.seen = undefined
  // A strategy that isn't here may be documented.
  const [by] = [...ofCode.told, ...ofType.told]
  const asks = by && contract.guards.find((one) => one.does === 'asks')
  if (asks) asks.by ??= by
}

interface Outcome {
  value: Value
  contract: Contract
  isRefused: boolean
  isCut: boolean
}

/** What becomes of an anonymous request there. */
function anonymously({ tracer }: Reading, follow: () => Value): Outcome {
  const { contract, thrown } = tracer
  const own = contract.anonymous()
  tracer.contract = own
  tracer.thrown = []
  try {
    const [value, isCut] = tracer.limited(steps, () => [follow(), tracer.isSpent] as const)
    own.endStatus()
    const statuses = [...own.replies.map(({ status }) => status), ...tracer.thrown.map(statusOfError)]
    const isRefused = statuses.some((status) => /^(?:302|40[0-3])$/.test(status ?? '401'))
    return { value, contract: own, isRefused, isCut }
  } finally {
    tracer.contract = contract
    tracer.thrown = thrown
  }
}

function guardFacts(reading: Reading, guard: Value): Guard[] {
  const { tracer, route } = reading
  const one = oneOf(guard)
  if (one.is === 'outside' && one.path !== passportGuard) return [foreignGuard(withoutGuard(one))]
  const made = one.is === 'type' ? tracer.call(one, [], one.module) : one
  const decides = tracer.member(made, 'canActivate', route.module)
  const outcome = anonymously(reading, () => {
    const call = { tracer, module: route.module, line: route.line, named: new Map(), types: [] }
    return tracer.invoke(decides, { ...call, self: made, args: [outside(context)] })
  })
  // `organization-id` isn't how people sign in, but the guard wants it.
  for (const name of outcome.contract.header.members.keys())
    if (!isKeyHeader.test(name) && /^[\w-]+$/.test(name)) reading.contract.header.get(name)
  const answers = allOf(outcome.value).map((answer) => ofBase(tracer, one, answer))
  const passes = answers.some(isYes)
  const refuses = outcome.isRefused || answers.some(isNo)
  const does =
    outcome.isCut || passes === refuses || (passes && !answers.every(isYes))
      ? 'unknown'
      : refuses
        ? 'asks'
        : 'passes'
  const ways = waysIn(reading, outcome.contract, one)
  // Of a strategy that isn't here, what a guard before it looks at says nothing.
  const isForeign = !ways.by && outcome.contract.gaps.has('auth-unknown')
  return [...(isForeign ? [{ does: 'unknown' } as const] : []), { does, ...ways }]
}

/** `return super.canActivate(context)`, where what is above comes from a package: that has a name. */
function ofBase({ meanings }: Tracing, guard: Value, answer: Value): Value {
  if (guard.is !== 'type' || answer.is !== 'outside' || !/^(?:super\.)?canActivate\(\)$/.test(answer.path))
    return answer
  const [above] = guard.code.bases.map((type) => meanings.of({ type, module: guard.module }))
  return above?.is === 'foreign' ? outside(`${above.name}()`) : answer
}

/** What a guard is called says no more than that it is one: `ThrottlerGuard` */
const withoutGuard = (one: Outside): Outside => ({ ...one, path: one.path.replace(/(?<=\w)Guard\b/g, '') })

/** `return this.limits.slowDown(request)` may refuse a request, but not for a missing sign-in. */
const isYes = (value: Value) =>
  isTrue(value) || (value.is === 'outside' && isHarmless(withoutGuard(value).path))
/** `return request.user?.isAdmin`, where there is none */
const isNo = (value: Value) =>
  isFalse(value) ||
  (value.is === 'outside' && foreignGuard(withoutGuard(value)).does === 'asks') ||
  (value.is === 'constant' && value.value === null) ||
  (value.is === 'input' && value.input.isAbsent)

function middlewareFact(reading: Reading, type: Located<'type'>): Guard {
  const { tracer, route } = reading
  const made = tracer.call(type, [], type.module)
  const use = tracer.member(made, 'use', type.module)
  const given = ['Request', 'Response', 'NextFunction'].map((name) => outside(`express.${name}`))
  const { contract, isRefused, isCut } = anonymously(reading, () => tracer.call(use, given, route.module))
  const does = isCut || isRefused === contract.mayPass ? 'unknown' : isRefused ? 'asks' : 'passes'
  return { does, ...waysIn(reading, contract, type) }
}

/** How requests show who sends them, as a guard reads that. */
function waysIn({ tracer }: Reading, contract: Contract, guard: Value): Pick<Guard, 'by' | 'or'> {
  const { header, cookie, security, helpers } = contract
  const cookies = [...cookie.members.keys()].filter((name) => isKept.test(name))
  const hasKey = [...header.members.keys()].some((name) => isKeyHeader.test(name))
  if (security.size === 0 && (hasKey || contract.asksSession || keyParameter(contract))) {
    const own = guard.is === 'type' ? [[guard.code, guard.module] as const] : []
    const words = [...own, ...helpers].map(([{ name, line, lastLine }, { path }]) =>
      [name, tracer.program.excerpt(path, line, lastLine)].join(' '),
    )
    signInAs({ tracer, contract }, words.join('\n'), keyParameter(contract))
  }
  const found: SignIn[] = [...security].map(([name, { scheme }]) => ({ name, scheme }))
  const [by, ...or] = [...found, ...cookies.map(signInWithCookie)]
  return { ...(by && { by }), ...(or.length > 0 && { or }) }
}

/** What a handler itself does with such a request, once it has been followed. */
export function noteAnswer({ contract }: Reading, asksPerson: boolean): void {
  const { header, cookie, asksSession, isHandedOn } = contract
  const readsKey =
    readsWho(header) ||
    [...header.members.keys()].some((name) => isKeyHeader.test(name)) ||
    [...cookie.members.keys()].some((name) => isKept.test(name))
  const isOpen = !asksPerson && !readsKey && !asksSession && !isHandedOn
  contract.guards.push({ does: isOpen ? 'answers' : 'unknown' })
}
