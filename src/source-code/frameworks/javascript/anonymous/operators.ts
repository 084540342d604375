/*
 * Works out logical, equality, order and `typeof` operators on values that may be known only in
 * part. A result is definite where the operands settle it, and otherwise unknown, or undefined
 * from `compared`. Several results also carry on the `isMissed` mark of an operand, so that later
 * decisions can still tell that they rest on something missed.
 */
import { isMissed, plain, something, type Thing, truthOf, unknown } from './things'

// The results of operators, whose operands may be unknown values.

const mayMiss: Thing = { is: 'unknown', isMissed: true }

/** `!user && !settings.isOpen`: an unknown setting decides, too. */
export function and(one: Thing, other: Thing): Thing {
  const holds = truthOf(one)
  if (holds !== undefined) {
    const isOpen = holds && isMissed(one) && truthOf(other) === undefined
    return isOpen ? mayMiss : holds ? other : one
  }
  // The left side is open here, but a false right side makes the whole false either way.
  if (truthOf(other) === false) return other
  return isMissed(one) || isMissed(other) ? mayMiss : unknown
}

export function or(one: Thing, other: Thing): Thing {
  const holds = truthOf(one)
  // With the left side open, a true right side makes the result truthy, though not which value it
  // is.
  if (holds === undefined) return truthOf(other) ? something : unknown
  if (holds) return one
  // Both sides are falsy here. For a missed `user || null` the result is null, and it must keep
  // the mark that null alone lacks.
  return isMissed(one) && other.is === 'plain' && !other.value ? { ...other, isMissed: true } : other
}

/** `process.env.DISABLE_AUTH === 'true'` */
const isUnset = (one: Thing, other: Thing) =>
  one.is === 'started' &&
  one.value.is === 'outside' &&
  one.value.path.startsWith('process.env.') &&
  other.is === 'plain' &&
  Boolean(other.value)

export function same(one: Thing, other: Thing, isNot: boolean): Thing {
  const said = (holds: boolean): Thing => ({
    ...plain(holds !== isNot),
    ...((isMissed(one) || isMissed(other)) && { isMissed: true }),
  })
  if (one.is === 'plain' && other.is === 'plain') {
    // Null counts as undefined, so the two are equal. Other values are compared as text too, so
    // 401 equals '401', but undefined doesn't equal 'undefined'.
    const [left, right] = [one.value ?? undefined, other.value ?? undefined]
    return said(
      left === right || (left !== undefined && right !== undefined && String(left) === String(right)),
    )
  }
  // Only `production` is taken to be set in the environment.
  if (isUnset(one, other) || isUnset(other, one)) {
    const said = one.is === 'plain' ? one.value : other.is === 'plain' ? other.value : undefined
    // `=== 'true'` gives false and `!== 'true'` gives true; with 'production' it is the other way
    // round.
    return plain((said === 'production') !== isNot)
  }
  // `undefined` equals no value that is set.
  const plainOne = one.is === 'plain' ? one : other.is === 'plain' ? other : undefined
  const rest = plainOne === one ? other : one
  if (plainOne && (plainOne.value ?? undefined) === undefined && (plainOne.isMissed || truthOf(rest)))
    return said(false)
  return unknown
}

/** `path.indexOf('/public') > -1` */
export function compared(operator: string, parts: readonly Thing[]): boolean | undefined {
  const [left, right] = parts.map((one) =>
    one.is === 'plain' && typeof one.value === 'number' ? one.value : undefined,
  )
  if (left === undefined || right === undefined) return undefined
  // Equal numbers satisfy only operators that end in `=`: -1 > -1 is false, -1 >= -1 is true.
  if (left === right) return operator.endsWith('=')
  return operator.startsWith('<') ? left < right : left > right
}

/** `typeof token === 'string'` */
export function typeTest([of = unknown, type = unknown]: Thing[]): Thing {
  const said = type.is === 'plain' ? type.value : undefined
  if (of.is === 'plain') return { ...plain(typeof of.value === said), ...(of.isMissed && { isMissed: true }) }
  if (of.is === 'function' || of.is === 'native') return plain(said === 'function')
  if (of.is === 'object' || of.is === 'list') return plain(said === 'object')
  // A value known to be there can't be of type 'undefined', but which other type it has stays
  // open.
  return of.is === 'unknown' && !of.isThere ? unknown : said === 'undefined' ? plain(false) : unknown
}
