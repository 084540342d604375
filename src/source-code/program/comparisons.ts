import type { Expression } from '../code'
import type { Following } from './following'
import { partlyKnown } from './partly-known'
import { type Settled, typeNameOf } from './settled'
import {
  constant,
  decided,
  isFalse,
  isNothing,
  isPartOfFramework,
  isSureError,
  oneOf,
  plainTextOf,
  type Scope,
  shaped,
  type Value,
} from './values'

/** Compares two values, as far as they are known. */
export class Comparisons {
  constructor(
    private readonly tracer: Following,
    private readonly settled: Settled,
  ) {}

  of(one: Extract<Expression, { is: 'same' }>, scope: Scope): Value {
    const parts = [one.left, one.right]
    const sides = parts.map((part) => this.#compared(part, scope))
    sides.forEach((side, index) => {
      // PHP: `strpos($text, 'a') !== false`, `$request->get('term', false) !== false` ask whether there is one.
      const isAbout = scope.module.language === 'php' && isFalse(sides[1 - index])
      if (side.is === 'input' && !isAbout) side.input.resembles(sides[1 - index])
    })
    // `env('DRIVER') === 'smtp'`: an installation may set what a program leaves open.
    const isOpen = sides.some((part) => part.is === 'constant' && partlyKnown(this.tracer).has(part))
    if (isOpen) return shaped({ type: 'boolean' })
    // `func reply(c *gin.Context, data ...any) { if data != nil { … } }`, called without any
    const isNone = sides.some((part) => part.is === 'list' && part.isNone) && sides.some(isNothing)
    if (isNone) return decided(!one.not)
    const isChoice = isSameChoice(sides)
    if (isChoice !== undefined) return decided(isChoice !== Boolean(one.not))
    if (this.#isSomething(parts, sides, scope)) return decided(Boolean(one.not))
    const isSent = scope.module.language === 'go' ? this.#isVariable(sides) : undefined
    if (isSent !== undefined) return decided(isSent === Boolean(one.not))
    const mode = sides.find((part) => part.is === 'outside' && part.path === 'process.env.NODE_ENV')
    const said = mode && sides.map(plainTextOf).find(Boolean)
    // `process.env.MODE === 'desktop'`: who may call is described for a program with default settings.
    const isSetting =
      scope.module.language === 'javascript' &&
      sides.some((part) => part.is === 'outside' && part.path.startsWith('process.env.'))
    if (isSetting && !mode && this.tracer.contract.isAnonymous && sides.some((part) => plainTextOf(part)))
      return decided(Boolean(one.not))
    // An installed program runs in production mode.
    if (said) return constant((said === 'production') !== Boolean(one.not))
    const [left, right] = sides.map(plainTextOf)
    const { contract } = this.tracer
    const isAddress = sides.some(
      (part) => part.is === 'text' && part.isSure && part.text === contract.address,
    )
    if (isAddress && (left ?? right)) contract.addresses.add((left ?? right)!)
    // `if s.store == nil`: in Go, others may have set that by now.
    const isField = scope.module.language === 'go' && parts.some((part) => part.is === 'member')
    // `if place is None`, where the value surely is None
    const areNothing = !isField && sides.every((part) => part.is === 'constant' && part.value === null)
    if (areNothing && sides.some((part) => part.is === 'constant' && part.isSure)) return decided(!one.not)
    // `if operation.Status == 0`, where that is `http.StatusOK`
    const isStatus = sides.some((part) => part.is === 'outside' && /^http\.Status[A-Z]/.test(part.path))
    if (isStatus && sides.some((part) => part.is === 'constant' && part.value === 0))
      return decided(Boolean(one.not))
    if (left === undefined || right === undefined) return shaped({ type: 'boolean' })
    // `if group := found.Group; group != ""`, `if conf.method == "any"`: what may be another text is no single one.
    const isOther =
      scope.module.language === 'go' &&
      left !== right &&
      sides.every(({ is }) => is === 'text') &&
      (parts.some((part) => part.is === 'text' && part.value === '') || this.#asksStruct(parts, scope))
    if (sides.some((part) => part.is === 'text' && part.isSure)) {
      contract.compares(left, right)
      contract.isToldMethod ||=
        one.not === true &&
        parts.some(
          (part) => part.is === 'member' && oneOf(this.tracer.evaluate(part.of, scope)).is === 'object',
        )
    } else if (sides.every((part) => part.is === 'constant') && sides.some((part) => part.isSure))
      return decided((left === right) !== Boolean(one.not))
    else if (isOther) return decided(Boolean(one.not))
    // What a variable holds here may have changed on a way that was not taken.
    else if (!parts.every((part, index) => isWritten(sides[index]!) && this.settled.isSettled(part, scope))) {
      const isFixed = parts.every(
        (part, index) =>
          sides[index]!.is === 'text' &&
          (part.is === 'text' || (part.is === 'name' && scope.isFixed(part.name))),
      )
      // The other value may be one of several.
      return isFixed ? constant((left === right) !== Boolean(one.not)) : shaped({ type: 'boolean' })
    }
    return decided((left === right) !== Boolean(one.not))
  }

  /** `conf.method == "any"`, `route.Method() == http.MethodGet` */
  #asksStruct(parts: readonly Expression[], scope: Scope): boolean {
    const isFixed = (part: Expression) =>
      part.is === 'text' || (part.is === 'member' && this.tracer.evaluate(part.of, scope).is === 'outside')
    const others = parts.filter((part) => !isFixed(part))
    return (
      others.length === 1 &&
      others.every(
        (part) => part.is === 'member' || (part.is === 'call' && this.settled.handedOut(part, scope)),
      )
    )
  }

  /** `group is null`, where `group` is a router or another part of a framework. */
  #isSomething(parts: readonly Expression[], sides: readonly Value[], scope: Scope): boolean {
    const nothing = sides.findIndex((one) => one.is === 'constant' && one.value === null)
    const other = sides[1 - nothing]
    const asked = parts[1 - nothing]
    const isThere =
      (asked?.is === 'name' && scope.isThere(asked.name)) ||
      isPartOfFramework(other) ||
      /^(?:text|list)$/.test(other?.is ?? '') ||
      (scope.module.language === 'go' && (other?.is === 'function' || isSureError(other))) ||
      (/^(?:javascript|php)$/.test(scope.module.language) && isMade(other)) ||
      (scope.module.language === 'php' &&
        (isSurelyThere(other) ||
          (other?.is === 'constant' && other.value !== null) ||
          (other?.is === 'shaped' && typeof other.schema.type === 'string')))
    // `method.getAnnotation(Open.class) == null`, where it has one
    const isSure = other?.is === 'object' && other.isWhole && scope.module.language === 'java'
    return nothing >= 0 && (isSure || (isThere && this.settled.isSettled(parts[1 - nothing]!, scope)))
  }

  /** `c.Param("id") == ""`: a variable of the address always says something, and another one nothing. */
  #isVariable(sides: readonly Value[]): boolean | undefined {
    const { path, variables } = this.tracer.contract
    const asked = sides.find((one) => one.is === 'input')
    if (!asked || variables.length === 0 || !sides.some((one) => one.is === 'text' && one.text === ''))
      return undefined
    const [name] = [...path.members].find(([, input]) => input === asked.input) ?? []
    return name === undefined ? undefined : variables.includes(name)
  }

  #compared(one: Expression, scope: Scope): Value {
    const value = this.settled.filled(one, scope)
    // In Go, a number that a struct literal leaves out is 0.
    if (/^u?int\d*$/.test(typeNameOf(value)) && this.settled.isLeftOut(one, scope)) return constant(0)
    const first = oneOf(value)
    return first.is === 'text' && first.isSure ? first : value
  }
}

/** `match error { Error::Missing(name) => … }` in Rust, where it is known which choice of its type that is */
function isSameChoice(sides: readonly Value[]): boolean | undefined {
  const [one, other] = sides.map(choiceOf)
  return one && other ? one === other : undefined
}

function choiceOf(value: Value): string | undefined {
  if (value.is === 'instance') return value.typed.module.language === 'rust' ? value.variant : undefined
  // `Error::Missing { name }`
  const type = value.is === 'object' ? value.type?.type : undefined
  return type?.is === 'named' ? /::(\w+)$/.exec(type.name)?.[1] : undefined
}

const isMade = (value: Value | undefined) => /^(?:object|list|function|text|type)$/.test(value?.is ?? '')

/** `?Order $order` may be nothing. */
const isSurelyThere = (value: Value | undefined) =>
  value?.is === 'instance' && !value.mayBeNone && value.typed.type.is !== 'nullable'

const isWritten = (value: Value): boolean =>
  value.is === 'text' || (value.is === 'constant' && typeof value.value === 'number')
