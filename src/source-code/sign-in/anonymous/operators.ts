import {
  decided,
  elseMissed,
  isMissed,
  mayMiss,
  perhaps,
  plain,
  something,
  type Thing,
  unknown,
} from './things'
import type { Way } from './way'

// The results of operators, whose operands may be unknown values.

/** `!user && !settings.isOpen`: an unknown setting decides, too. */
export function and(way: Way, one: Thing, other: Thing): Thing {
  const holds = way.truthOf(one)
  if (holds !== undefined) {
    if (!holds) return one
    if (isMissed(one) && way.truthOf(other) === undefined) return mayMiss
    return isMissed(one) && other.is === 'plain' && other.value ? { ...other, isMissed: true } : other
  }
  if (way.truthOf(other) === false) return other
  return isMissed(one) || isMissed(other) ? mayMiss : unknown
}

export function or(way: Way, one: Thing, other: Thing): Thing {
  const holds = way.truthOf(one)
  // `not API_KEY or not matches(key)`, where there is no key
  if (holds === undefined && way.truthOf(other)) return isMissed(other) ? decided(true) : something
  if (holds === undefined) return one === elseMissed ? one : unknown
  if (holds || !isMissed(one)) return holds ? one : other
  if (way.truthOf(other) === undefined) return elseMissed
  return other.is === 'plain' && !other.value ? { ...other, isMissed: true } : other
}

export function not(way: Way, one: Thing): Thing {
  const holds = way.truthOf(one)
  if (holds === undefined) return isMissed(one) ? mayMiss : unknown
  return one.is === 'plain' && one.isMissed ? decided(!holds) : plain(!holds)
}

/** `process.env.DISABLE_AUTH === 'true'` */
const isUnset = (one: Thing, other: Thing) =>
  one.is === 'started' &&
  one.value.is === 'outside' &&
  one.value.path.startsWith('process.env.') &&
  other.is === 'plain' &&
  Boolean(other.value)

const isZero = (one: Thing): boolean => one.is === 'plain' && !one.value

const modes = { production: /^prod(?:uction)?$/i, another: /^(?:test(?:ing)?|dev(?:elopment)?)$/i }

function modeOf(one: Thing): keyof typeof modes | undefined {
  const said = one.is === 'plain' && typeof one.value === 'string' ? one.value : ''
  return modes.production.test(said) ? 'production' : modes.another.test(said) ? 'another' : undefined
}

export function same(way: Way, one: Thing, other: Thing, isNot: boolean): Thing {
  const said = (holds: boolean): Thing =>
    isMissed(one) || isMissed(other) ? decided(holds !== isNot) : plain(holds !== isNot)
  // `err == http.ErrNoCookie`
  if (one === other && one.is === 'unknown' && one.isThere && one.isMissed) return said(true)
  // `os.Getenv("MODE") == "test"`, `config.get('ENV', 'DEV') == 'PROD'`: who may call is told of a program in production.
  const mode = modeOf(other) ?? modeOf(one)
  if (mode && [one, other].every((each) => each.is === 'unknown' || modeOf(each)))
    return plain((mode === 'production') !== isNot)
  if (one.is === 'plain' && other.is === 'plain') {
    if (way.language.hasZeros && (one.value ?? other.value) !== undefined && isZero(one) && isZero(other))
      return said(true)
    const [left, right] = [one.value ?? undefined, other.value ?? undefined]
    return said(
      left === right || (left !== undefined && right !== undefined && String(left) === String(right)),
    )
  }
  // Only `production` is taken to be set in the environment.
  if (isUnset(one, other) || isUnset(other, one)) {
    const said = one.is === 'plain' ? one.value : other.is === 'plain' ? other.value : undefined
    return plain((said === 'production') !== isNot)
  }
  // `password == confirmation`: both may be missing.
  if (one === perhaps || other === perhaps) return unknown
  // `undefined` equals no value that is set.
  const plainOne = one.is === 'plain' ? one : other.is === 'plain' ? other : undefined
  const rest = plainOne === one ? other : one
  if (plainOne && (plainOne.value ?? undefined) === undefined && (plainOne.isMissed || way.truthOf(rest)))
    return said(false)
  // `found = check(request)`, `if found is True`, where that has answered the request
  if (typeof plainOne?.value === 'boolean' && rest.is === 'object' && rest.members.has('said'))
    return said(false)
  // `settings.Token == token`, where there is none
  if (way.language.hasZeros && plainOne?.isMissed && plainOne.value === '') return said(false)
  return unknown
}

/** `path.indexOf('/public') > -1` */
export function compared(operator: string, parts: readonly Thing[]): boolean | undefined {
  const [left, right] = parts.map((one) =>
    one.is === 'plain' && typeof one.value === 'number' ? one.value : undefined,
  )
  if (left === undefined || right === undefined) return undefined
  if (left === right) return operator.endsWith('=')
  return operator.startsWith('<') ? left < right : left > right
}
