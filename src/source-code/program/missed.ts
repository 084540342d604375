import type { Expression, Way } from '../code'
import { Input, oneOf, type Value } from './values'

// What a test finds missing, and the errors that it finds.

/** `if err != nil` */
export const asksForError = (test: Expression): boolean => errorsIn(test).length > 0

/** The errors that are surely there where a test holds: `err != nil && !isRetry`. */
export function errorsIn(test: Expression): string[] {
  if (test.is === 'choice' && test.holds === 'all') return test.of.flatMap(errorsIn)
  if (test.is !== 'same' || !test.not || test.left.is !== 'name') return []
  return /^err|err(?:or)?$/i.test(test.left.name) ? [test.left.name] : []
}

/** What a request has to bring for a test of a script not to hold: `!name || typeof age !== 'number'`. */
export function inputsMissedIn(test: Expression, evaluate: (one: Expression) => Value): Input[] {
  if (test.is === 'choice' && test.holds === 'any')
    return test.of.flatMap((one) => inputsMissedIn(one, evaluate))
  const part = test.is === 'not' ? partAskedBy(test.of, evaluate) : undefined
  if (part) return partIn(part)
  const lacking = lackedIn(test) ?? judgedMissing(test, evaluate)
  if (lacking) return partIn(oneOf(evaluate(lacking)))
  const asked =
    test.is === 'not'
      ? (isAmongTexts(test.of) ?? checkedBy(test.of) ?? test.of)
      : test.is === 'same' && !test.not && test.right.is === 'constant' && test.right.value === null
        ? test.left
        : typeTested(test, /^undefined$/)
  const value = asked && /^(?:name|member)$/.test(asked.is) ? oneOf(evaluate(asked)) : undefined
  return partIn(value)
}

/** `'name' in data` asks for a part, `data.get('name')` for what is in it. */
function partAskedBy(one: Expression, evaluate: (one: Expression) => Value): Value | undefined {
  const call = one.is === 'other' && one.gives === 'boolean' ? one.parts[0] : one
  if (call?.is !== 'call' || call.to.is !== 'member') return undefined
  if (call.to.name === 'get') return oneOf(evaluate(call))
  const [key] = call.args
  const owner = call.to.name === 'has' ? inputIn(oneOf(evaluate(call.to.of))) : undefined
  const name = key?.value.is === 'text' ? key.value.value : undefined
  if (!owner || !name) return undefined
  const input = owner.get(name)
  // The question itself has made it optional.
  input.required = true
  return { is: 'input', input }
}

/** `role not in ('owner', 'guest')` */
const isAmongTexts = (one: Expression): Expression | undefined =>
  one.is === 'choice' &&
  one.holds === 'any' &&
  one.of.every((part) => part.is === 'same' && part.right.is === 'text')
    ? (one.of[0] as Extract<Expression, { is: 'same' }>).left
    : undefined

/** `validator.isEmail(who)`, `kinds.includes(kind)`, `/^[a-z]+$/.test(name)`: none of these holds for what is missing. */
const checkedBy = (one: Expression): Expression | undefined =>
  one.is === 'call' &&
  one.to.is === 'member' &&
  (/^(?:includes|test)$/.test(one.to.name) ||
    (/^is[A-Z]/.test(one.to.name) &&
      one.to.of.is === 'name' &&
      /^(?:validator|Number)$/.test(one.to.of.name)))
    ? one.args[0]?.value
    : typeTested(one, /^(?!undefined$)/)

/** `typeof age === 'number'`, if the type is one of these */
function typeTested(one: Expression, types: RegExp): Expression | undefined {
  if (one.is !== 'call' || one.to.is !== 'name' || one.to.name !== 'typeof') return undefined
  const [asked, type] = one.args
  return type?.value.is === 'text' && types.test(type.value.value) ? asked?.value : undefined
}

/** `!isFilled(name)`, `isBlank(name)`: a function of the program itself says what holds for something that is missing. */
function judgedMissing(test: Expression, evaluate: (one: Expression) => Value): Expression | undefined {
  const call = test.is === 'not' ? test.of : test
  if (call.is !== 'call' || call.to.is !== 'name' || call.args.length !== 1) return undefined
  const [asked] = call.args
  if (!/^(?:name|member)$/.test(asked!.value.is) || evaluate(call.to).is !== 'function') return undefined
  const said = evaluate({ ...call, args: [{ ...asked!, value: { is: 'constant', value: null } }] })
  const isFound = said.is === 'constant' && said.value === (test.is !== 'not')
  return isFound ? asked!.value : undefined
}

/** PHP: `empty($name)`, `! isset($kinds[$kind])`, `! in_array($kind, $kinds)` hold for what is missing. */
function lackedIn(test: Expression): Expression | undefined {
  const call = test.is === 'not' ? test.of : test
  if (call.is !== 'call' || call.to.is !== 'name') return undefined
  const asks =
    test.is === 'not' ? /^\\?(?:isset|filled|in_array|array_key_exists)$/ : /^\\?(?:empty|blank|is_null)$/
  const asked = asks.test(call.to.name) ? call.args[0]?.value : undefined
  const key = asked?.is === 'item' && asked.at.is !== 'text' ? asked.at : asked
  return key && /^(?:name|member|item)$/.test(key.is) ? key : undefined
}

/** The part of a request that this is, or that an uploaded file came as. */
function partIn(value: Value | undefined): Input[] {
  const input = inputIn(value)
  return input?.isPart ? [input] : []
}

const inputIn = (value: Value | undefined): Input | undefined => {
  if (value?.is === 'input') return value.input
  return value?.is === 'outside' && value.data instanceof Input ? value.data : undefined
}

/** What a test finds empty: `order.Name == "" || len(order.Items) == 0`; or the error that it finds: `err != nil`. */
export function missedIn(test: Expression): Expression[] {
  if (test.is === 'choice' && test.holds === 'any') return test.of.flatMap(missedIn)
  // `id, ok := c.GetQuery("id"); if !ok { … }`
  if (test.is === 'not' && test.of.is === 'name') return [test.of]
  // `order.Number.IsZero()`, `order.Amount <= 0`
  if (test.is === 'call' && test.args.length === 0 && test.to.is === 'member')
    return /^Is(?:Zero|Nil|Empty)$/.test(test.to.name) && test.to.of.is === 'member' ? [test.to.of] : []
  if (test.is === 'other' && refusesNothing(test)) return [test.parts[0]!]
  if (test.is !== 'same') return []
  const { left, right } = test
  if (test.not) return left.is === 'name' && right.is === 'constant' && right.value === null ? [left] : []
  const isNothing = (right.is === 'text' && !right.value) || (right.is === 'constant' && !right.value)
  const isAround =
    left.is === 'call' &&
    ((left.to.is === 'name' && left.to.name === 'len') ||
      (left.to.is === 'member' && left.to.name === 'TrimSpace'))
  const inner = isAround ? left.args[0]?.value : left
  return isNothing && inner && (/^(?:name|member)$/.test(inner.is) || isRead(inner)) ? [inner] : []
}

const refusesNothing = ({ compares, parts: [left, right] }: Extract<Expression, { is: 'other' }>): boolean =>
  left?.is === 'member' &&
  right?.is === 'constant' &&
  ((compares === '<=' && right.value === 0) || (compares === '<' && Number(right.value) > 0))

/** `c.Query("name")` */
const isRead = (one: Expression): boolean =>
  one.is === 'call' && one.to.is === 'member' && one.args.length === 1 && one.args[0]!.value.is === 'text'

/** The member of which each case of a switch names a text. */
export function chosenIn(ways: readonly Way[]): Extract<Expression, { is: 'member' }> | undefined {
  const tests = ways.flatMap(({ when }) =>
    when?.is === 'choice' && when.holds === 'any' ? when.of : (when ?? []),
  )
  const [first] = tests
  const asked = first?.is === 'same' ? first.left : undefined
  const isAlike = tests.every(
    (one) =>
      one.is === 'same' &&
      !one.not &&
      !(one.right.is === 'text' && !one.right.value) &&
      one.right.is !== 'constant' &&
      JSON.stringify(one.left) === JSON.stringify(asked),
  )
  return isAlike && asked?.is === 'member' ? asked : undefined
}
