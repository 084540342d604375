import { isRecord } from '../../base/record'
import { type FunctionCode, returnedIn } from '../code'
import { mayGiveNothing } from './ends-in-nothing'
import type { Following } from './following'
import { hasOwnNames } from './members'
import { isPartlyKnown, partlyKnown, withUsual } from './partly-known'
import { asksInSql, asRows } from './rows'
import { Shape } from './shape'
import { withTold } from './told'
import { logs } from './unknown-calls'
import { givesNothing, isVague, mayBeText, saysDict, saysOnlyObject, saysPartly } from './vague'
import {
  allOf,
  constant,
  eitherOf,
  isKnown,
  type Located,
  oneOf,
  shaped,
  silence,
  type Typed,
  unknown,
  type Value,
} from './values'

/** A function that has been followed to its end. */
interface Ended {
  returned: readonly Value[]
  /** Nothing after its last line is reached. */
  isOver: boolean
  /** What it says that it returns. */
  typed: Typed | undefined
  /** What type parameters stand for. */
  bound: ReadonlyMap<string, Typed> | undefined
  /** How many answers to a request it has noted. */
  answered: number
}

/**
 * What a call gives: what the function has returned, and what its types and its documentation say of that.
 * @param converted in Go, the same as the type that the function returns
 */
export function resultOf(
  tracer: Following,
  to: Located<'function'>,
  ended: Ended,
  converted: (given: Value) => Value | undefined,
): Value {
  const { code, scope } = to
  const { returned, bound, answered } = ended
  const { language } = scope.module
  const { isAnswering, isAnonymous } = tracer.contract
  if (returned.length === 0 && code.returns && givesNothing(code.returns)) return silence()
  const given = returnedBy(tracer, to, ended)
  // With more than one `return`, the value is not sure.
  const isOneOf = given.is === 'constant' && given.isSure && returned.length > 1
  const value = isOneOf && code.returns && hasOwnNames(scope.module) ? constant(given.value) : given
  // `func chain(h Handler, guards ...Guard) Handler`: what comes back can do what functions of that type can.
  const other = given.is === 'function' && converted(given)
  if (other) return other
  // A function that is returned without a name is named after the one that made it.
  if (value.is === 'function' && !value.code.name) value.name ||= to.name || code.name
  const said = withType(tracer, to, value, ended)
  const isWord = language === 'php' && code.returns && mayBeText(code.returns)
  const result =
    code.told && isAnswering && !isAnonymous
      ? withTold(tracer, said, returned, { type: code.told, module: scope.module, bound })
      : isWord && (!isKnown(said) || isNull(oneOf(said)) || isPartlyKnown(tracer, returned))
        ? shaped({ type: 'string' })
        : said
  const isScript = language === 'javascript' && !isAnonymous
  // `return transport.handle(request)` beside `return Response.json(problem)`: that package answers, too.
  const isElsewhere =
    isScript && isAnswering && answered > 0 && returned.length > answered && returned.some(isOfPackage)
  const isAnswer = isAnswering || /^(?:constant|text|shaped)$/.test(result.is)
  // `if (!page) return status(400, 'Which page?')` has answered in another way.
  const isPlain = (/^(?:python|php)$/.test(language) || (isScript && answered === 0)) && isAnswer
  const isUntold = result === said && isPlain && !(code.returns && !isVague(code.returns))
  if (!isElsewhere && !(isUntold && isPartlyKnown(tracer, returned)))
    return withUsual(tracer, result, returned)
  const own = { ...result }
  partlyKnown(tracer).add(own)
  return own
}

/** What its `return` statements give together. */
function returnedBy(
  { contract }: Following,
  { code, scope }: Located<'function'>,
  { returned, isOver, typed }: Ended,
): Value {
  // `for (const file of files) if (fits(file)) return read(file); return null`
  const isMissed =
    scope.module.language === 'javascript' &&
    contract.isAnswering &&
    !contract.isAnonymous &&
    returned.length > 0 &&
    returned.every(isNull) &&
    returned.length < givenBy(code).length &&
    !givenBy(code).every(isNothing)
  if (isMissed) return unknown
  // A function without a `return` returns nothing.
  const isSilent = returned.length === 0 && !isOver && code.body.length > 0
  return isSilent && !typed ? silence() : eitherOf(returned)
}

/** The value as the type says that the function returns, where that says more. */
function withType(
  tracer: Following,
  { code, scope: { module } }: Located<'function'>,
  value: Value,
  { returned, typed }: Ended,
): Value {
  const { isAnonymous } = tracer.contract
  // A row of a store has the columns that were asked for, whatever type a script gives it.
  const isRow = code.returns && module.language === 'javascript' && saysFields(oneOf(value))
  // For an anonymous request, the value that a guard returns says more than its type, a boolean.
  const isVerdict = isAnonymous && (/"boolean"/.test(JSON.stringify(code.returns ?? '')) || isNull(value))
  const isExact = value.is === 'object' && value.members.size > 0 && !value.open && !value.like
  // `-> dict` says less than anything that is known of the value.
  const isTold =
    code.returns && saysDict(code.returns) && allOf(value).some((one) => !isNothing(one) && isKnown(one))
  const isTyped = !isRow && !isVerdict && !isTold
  if (typed && isTyped && !saysOnlyObject(typed.type) && !(isExact && saysPartly(typed.type))) {
    const found = tracer.typed(value, typed)
    return asksInSql(module, code, tracer.program) ? asRows(found) : found
  }
  // `if not found: return None`, or a function that ends after `if found: return found`
  const isUntold =
    /^(?:python|php)$/.test(module.language) &&
    !code.returns &&
    !tracer.isStarting &&
    !isAnonymous &&
    (/^(?:shaped|object|list|text|instance)$/.test(oneOf(value).is) ||
      Shape.in(oneOf(value)) !== undefined) &&
    // `return order.name if order else None`
    (mayGiveNothing(code) || returned.some((one) => one.is === 'either' && one.of.some(isNothing)))
  const mayBeNull = ((isTold && code.returns?.is === 'nullable') || isUntold) && !allOf(value).some(isNothing)
  return mayBeNull ? { is: 'either', of: [...allOf(value), constant(null)] } : value
}

const isNull = (one: Value): boolean => one.is === 'constant' && one.value === null

/** What a function of a package gave, of which nothing else is known. */
const isOfPackage = (value: Value) =>
  value.is === 'outside' &&
  value.data === undefined &&
  value.path.endsWith('()') &&
  !logs.test(value.path.slice(0, -2))

/** The values that the `return` statements of a function give, as they are written. */
function givenBy(code: FunctionCode): readonly unknown[] {
  const found = known.get(code) ?? returnedIn(code.body)
  known.set(code, found)
  return found
}
const known = new WeakMap<FunctionCode, readonly unknown[]>()

const isNothing = (one: unknown): boolean =>
  !isRecord(one) || (one.is === 'constant' && one.value === null) || one.name === 'undefined'

const saysFields = (value: Value): boolean =>
  value.is === 'shaped' && Boolean(value.schema.properties ?? value.schema.$ref)
