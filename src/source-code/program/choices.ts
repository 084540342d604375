import type { Expression } from '../code'
import type { Branches } from './branches'
import { notNull, thereAt, where } from './filled'
import type { Following } from './following'
import { partlyKnown } from './partly-known'
import {
  allOf,
  constant,
  decided,
  eitherOf,
  hasHole,
  holes,
  isKnown,
  isPartOfFramework,
  isUndefined,
  list,
  oneOf,
  plainTextOf,
  type Scope,
  sizeOf,
  textOf,
  unknown,
  unset,
  type Value,
} from './values'

/** Evaluates a choice between values: all of them, unless the code decides. */
export class Choices {
  constructor(
    private readonly tracer: Following,
    private readonly branches: Branches,
  ) {}

  of(one: Extract<Expression, { is: 'choice' }>, scope: Scope): Value {
    const value = this.#chosen(one, scope)
    // `found ?? {}`: mostly something is found.
    const isUsual = one.of.some((part) => part.is === 'object' && part.entries.length === 0)
    const parts = isUsual ? allOf(value) : []
    if (parts.every((part) => isEmptyHolder(part) || (part.is === 'outside' && part.data === undefined)))
      for (const part of parts) if (part.is === 'object') part.isBegun = true
    return value
  }

  /** One of several values, of which one may be null. */
  #chosen(one: Extract<Expression, { is: 'choice' }>, scope: Scope): Value {
    if (takesFirst(one)) return this.tracer.evaluate(one.of[1]!, scope)
    const listed = listedIn(one)
    const sent =
      listed && scope.module.language === 'javascript' ? oneOf(this.tracer.evaluate(listed, scope)) : unknown
    if (sent.is === 'input' && sent.input.isPart) {
      sent.input.resembles(list([]))
      return sent
    }
    const holds = isOfDebugging(one.when) ? false : one.when && this.tracer.holds(one.when, scope)
    if (holds !== undefined) return this.tracer.evaluate(one.of[holds ? 0 : 1]!, scope)
    const asked = one.when && this.tracer.evaluate(one.when, scope)
    const likely = allOf(asked)
    // `version ? `/${version}` : ''`, where `version` was not passed.
    const isNothing = likely.length > 0 && likely.every((part) => part.is === 'constant' && !part.value)
    // `const start = env.PREFIX ? clean(env.PREFIX) : ''` is empty wherever it stands, so it has to be here, too.
    const isOther =
      isNothing ||
      textOf(asked) === '' ||
      likely.some((part) => part.is === 'constant' && part.value === false)
    const [first, ...others] = isOther ? one.of.toReversed() : one.of
    // `flag and request.args['name']`: the left side stands last here.
    const [firstDoubt, restDoubt] = [one.holds !== 'any', one.holds !== 'all'].map(Number) as [number, number]
    this.branches.alternatives += firstDoubt
    const start = first && this.tracer.evaluate(first, where(scope, one.when, !isOther))
    this.branches.alternatives -= firstDoubt
    if (one.holds === 'any') this.tracer.contract.doubts(start)
    // `to ?? app`, `options.access ?? 'members'`: the first was passed, so it is used.
    const isPassed =
      isPartOfFramework(start) || (scope.module.language === 'javascript' && Boolean(plainTextOf(start)))
    if (one.holds === 'any' && isPassed && this.tracer.isSettled(first!, scope)) return start!
    // `reflector.get('public', handler) || super.canActivate(context)`: the first decides, the rest never runs.
    if (one.holds && start?.is === 'constant' && start.isSure && start.value === (one.holds === 'any'))
      return start
    // `page.data && !page.id`, where there is none
    if (one.holds === 'all' && isUndefined(start)) return start!
    // `reflector.get('roles', handler) || []`, where the handler has no such metadata
    if (one.holds === 'any' && isUndefined(start) && others.length === 1) {
      const other = this.tracer.evaluate(others[0]!, scope)
      return other.is === 'list' ? { ...other, isSure: true } : other
    }
    // So is the address that is asked for.
    if (one.holds === 'any' && start?.is === 'text' && start.isSure && start.text !== '') return start
    // An object of a script is always true: `found || { message: 'OK' }`
    if (one.holds === 'any' && scope.module.language === 'javascript' && isObject(start)) return start!
    const kept = start && one.holds === 'any' ? notNull(start) : start
    this.branches.alternatives += restDoubt
    const otherwise = one.when ? where(scope, one.when, isOther) : where(scope, first, one.holds === 'all')
    const all = [
      ...(kept ? [kept] : []),
      ...others.flatMap((part) => {
        const value = this.tracer.evaluate(part, otherwise)
        return one.holds === 'all' ? (falseIn(value, scope) ?? []) : value
      }),
    ]
    this.branches.alternatives -= restDoubt
    const parts = one.when && !isOther ? thereAt(one.when, one.of, all, scope) : all
    // `settings.isCloud ? route.notice : undefined`, where the route has none
    if (
      one.when &&
      parts.some(isUndefined) &&
      parts.every((part) => isUndefined(part) || (part.is === 'constant' && part.value === null))
    )
      return unset
    // `JSON.stringify(request.body || '{}')` says nothing of what is sent.
    const isWritten = /^\s*[[{]/.test(plainTextOf(parts[1]) ?? '')
    if (one.holds === 'any' && start?.is === 'input' && !isWritten) start.input.resembles(parts[1])
    // `minutes || 5`, `filters ? conditionsOf(filters) : ''`
    if (scope.module.language === 'javascript')
      for (const part of one.when ? allOf(asked) : one.holds === 'any' ? [start] : [])
        if (part?.is === 'input' && part.input.isPart) part.input.required ??= false
    // `(request.query as Search).shelf || ''`: what the type says of it is no check.
    if (scope.module.language === 'javascript' && one.holds === 'any' && first?.is === 'member') {
      const sent = start?.is === 'input' ? undefined : oneOf(this.tracer.evaluate(first.of, scope))
      if (sent?.is === 'input' && sent.input === this.tracer.contract.query)
        sent.input.get(first.name).required ??= false
    }
    // `items || []`: what was made right here for want of another has nothing in it.
    if (one.holds === 'any' && sizeOf(start) > 0 && parts.slice(1).every(isEmptyHolder)) return start!
    const outcome = one.holds && outcomeOf(parts, one.holds === 'any')
    if (outcome !== undefined) return decided(outcome)
    // `router or APIRouter()`, where no router was passed: only the new one is more than its type.
    const isMere = start?.is === 'outside' && start.data === undefined
    const made = one.holds === 'any' && isMere ? parts.find(isPartOfFramework) : undefined
    // `os.getenv('BASE') or '/api'` is the latter while the variable is unset.
    const isUnset =
      one.holds === 'any' && start?.is === 'text' && hasHole(start.text) && !start.text.replace(holes, '')
    // `hasKey && isOpen`: what is sure of one of them is not sure of both.
    const open = one.holds ? parts.map(unsure) : parts
    const found = made ?? eitherOf(isUnset ? [...open.slice(1), start] : open)
    // `isShort ? { id } : await load(id)`: what is sent is more than what is written here.
    const { isAnswering, isAnonymous } = this.tracer.contract
    const isOfAnswer = scope.module.language === 'javascript' && isAnswering && !isAnonymous
    const isMore = parts.some((part, at) => !isKnown(part) && !saysUndefined([first!, ...others][at]!, scope))
    // `const settings = row.settings || {}`: nobody knows what `settings.tasks` is.
    if (isOfAnswer && one.holds === 'any' && found.is === 'object' && found.members.size === 0 && isMore)
      return { ...found, open: true }
    if (isOfAnswer && one.when && found.is === 'object' && isMore) {
      const own = { ...found }
      partlyKnown(this.tracer).add(own)
      return own
    }
    const nothing = parts.find((part) => part.is === 'constant' && part.value === null)
    // `$isOwner ? $payload->get('owner') : null` is null for some alone.
    const isOpen = one.when && nothing && scope.module.language === 'php' && !parts.every(isKnown)
    if (isOpen && allOf(found).every((part) => part === nothing)) return unknown
    if (!nothing || !isKnown(found) || allOf(found).includes(nothing)) return found
    const [known = unknown, ...rest] = allOf(found)
    return { is: 'either', of: [known, ...rest, nothing] }
  }
}

/** In a script, `undefined` is surely nothing, and Python's `del` is read as if it had that; elsewhere, a variable may have that name. */
export const saysUndefined = (one: Expression, { module }: Scope): boolean =>
  one.is === 'name' && one.name === 'undefined' && /^(?:javascript|python)$/.test(module.language)

/** `[*usual, BasicAuthentication] if DEBUG else usual`: no installation runs like that. */
const isOfDebugging = (when: Expression | undefined): boolean =>
  (when?.is === 'name' || when?.is === 'member') && when.name === 'DEBUG'

/** Whether this is surely an object. A value that a package has made may be anything else. */
const isObject = (value: Value | undefined) =>
  value?.is === 'object' ||
  value?.is === 'list' ||
  (value?.is === 'shaped' && /^(?:object|array)$/.test(String(value.schema.type)))

/** `rows && rows[0]`: objects of a script are true, so that only the null in place of one is left of it. */
function falseIn(value: Value, { module }: Scope): Value | undefined {
  if (module.language !== 'javascript') return value
  const left = allOf(value).flatMap((one) => {
    if (!isObject(notNull(one))) return [one]
    return isObject(one) ? [] : [constant(null)]
  })
  return left.length > 0 ? eitherOf(left) : undefined
}

const isEmptyHolder = (value: Value) => /^(?:object|list)$/.test(value.is) && sizeOf(value) === 0

/** `path === '/news' || path === '/hours'`, where enough is known of it. */
function outcomeOf(parts: readonly Value[], enough: boolean): boolean | undefined {
  const said = parts.map((part) => {
    if (part.is === 'constant' && typeof part.value === 'boolean') return part.isSure ? part.value : undefined
    return part.is === 'shaped' && part.schema.type === 'boolean' ? undefined : null
  })
  if (said.includes(null)) return undefined
  return said.includes(enough) ? enough : said.includes(undefined) ? undefined : !enough
}

const unsure = (value: Value): Value =>
  value.is === 'constant' && typeof value.value === 'boolean' ? { is: 'constant', value: value.value } : value

/** `Array.isArray(id) ? id[0] : id`: one is enough. */
function takesFirst({ when, of: [first, other] }: Extract<Expression, { is: 'choice' }>): boolean {
  const asks = when?.is === 'call' && when.to.is === 'member' && when.to.name === 'isArray'
  const isFirst =
    asks && first?.is === 'item' && first.at.is === 'constant' && /^(?:name|member)$/.test(first.of.is)
  return isFirst && JSON.stringify(first.of) === JSON.stringify(other)
}

/** `Array.isArray(ids) ? ids : [ids]`, `typeof ids === 'object' ? ids : [ids]`: a list, of which one alone may be sent. */
function listedIn({
  when,
  of: [first, other],
}: Extract<Expression, { is: 'choice' }>): Expression | undefined {
  const [one, another] = other?.is === 'list' ? other.items : []
  const isSame = when && first && one && !another && JSON.stringify(first) === JSON.stringify(one)
  return isSame ? first : undefined
}
