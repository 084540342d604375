import type { Expression } from '../code'
import { isLeftOut } from './assignments'
import type { Branches } from './branches'
import type { Following } from './following'
import { partlyKnown } from './partly-known'
import { hasHole, type Input, oneOf, type Scope, sizeOf, texts, type Value } from './values'

/** Decides tests, as far as the code tells. */
export class Conditions {
  constructor(
    private readonly tracer: Following,
    private readonly branches: Branches,
  ) {}

  /** Whether a test holds; undefined when only the running program knows. */
  holds(test: Expression, scope: Scope): boolean | undefined {
    if (test.is === 'choice' && test.holds) {
      if (scope.module.language === 'go' && this.tracer.isStarting && asksForPassword(test)) return false
      const enough = test.holds === 'any'
      const parts = test.of.map((part, at) => {
        // `name in query and query[name]`: the left side, which stands last here, decides whether the right one counts.
        const isBehind = scope.module.language === 'python' && (enough ? at > 0 : at === 0)
        this.branches.doubts += Number(isBehind)
        const holds = this.holds(part, scope)
        this.branches.doubts -= Number(isBehind)
        return holds
      })
      return parts.includes(enough) ? enough : parts.includes(undefined) ? undefined : !enough
    }
    if (scope.module.language === 'go' && this.tracer.contract.isAnswering && asksIfBegun(test)) return false
    const isThere = scope.module.language === 'php' ? this.#isHandedOver(test, scope) : undefined
    if (isThere !== undefined) return isThere
    if (scope.module.language === 'python' && test.is === 'same' && isNull(test.right)) {
      const isNone = this.#isNone(test.left, scope)
      if (isNone !== undefined) return isNone !== (test.not === true)
    }
    const value = this.tracer.evaluate(test, scope)
    const one = oneOf(value)
    this.tracer.contract.doubts(one)
    // `result.isFailed()`, where it may be one of several results
    if (value.is === 'either' && differ(value.of)) return undefined
    if (one.is === 'constant' && one.isSure) return Boolean(one.value)
    if (value.is === 'text' && value.isSure && scope.module.language === 'javascript')
      return value.text !== ''
    if (value.is === 'list' && value.isSure && scope.module.language === 'javascript') return true
    // `if (!handlers[request.method]) return response.status(405).end()`
    if (value.is === 'function' && scope.module.language === 'javascript' && this.tracer.contract.isAnswering)
      return true
    if (one.is === 'input' && scope.module.language === 'javascript' && this.#isOfAddress(test, one.input))
      return true
    if (one.is === 'input' && one.input.isAbsent) {
      this.tracer.contract.missedAt ??= this.tracer.contract.replies.length
      return false
    }
    if (scope.module.language === 'javascript' && value.is === 'text' && this.tracer.isSettled(test, scope))
      return hasHole(value.text) ? undefined : value.text !== ''
    if (scope.module.language === 'python' && this.tracer.isSettled(test, scope)) {
      // An argument that was not passed: `def register(name, prefix=None)`
      if (value.is === 'constant' && value.value === null) return false
      if (value.is === 'text' && value.text && !hasHole(value.text)) return true
      if (value.is === 'list' && value.items.length > 0 && !value.open) return true
    }
    if (scope.module.language === 'javascript' && test.is === 'member' && this.#isLeftOut(test, scope))
      return false
    // `if route.IsPublic`, where a table says that of some routes only
    if (this.tracer.isEmpty(test, scope)) return false
    // `if (!isset($this->settings[$name])) return false; return $this->settings[$name];` may be anything.
    const isChoice =
      value.is === 'constant' && typeof value.value === 'boolean' && !partlyKnown(this.tracer).has(value)
    return isChoice && this.tracer.isSettled(test, scope) ? value.value === true : undefined
  }

  /** Whatever is asked for at `/cars/:id`, there is an `id`: `if (id)`, but not `if (found)`, which may be the same. */
  #isOfAddress(test: Expression, input: Input): boolean {
    const { path, variables, isAnonymous } = this.tracer.contract
    const name = test.is === 'name' || test.is === 'member' ? test.name : ''
    return (
      input.schema === texts && !isAnonymous && variables.includes(name) && path.members.get(name) === input
    )
  }

  /** `data if data is not None else []`, where a helper was handed something, or nothing */
  #isNone(one: Expression, scope: Scope): boolean | undefined {
    const value = this.tracer.evaluate(one, scope)
    if (value.is === 'function' || value.is === 'type') return false
    if (value.is === 'list' && value.isSure) return false
    if (value.is === 'constant' && value.isSure) return value.value === null
    if (!this.tracer.isSettled(one, scope)) return undefined
    if (value.is === 'constant') return value.value === null
    return value.is === 'list' || value.is === 'text' || (value.is === 'object' && !value.type && !value.like)
      ? false
      : undefined
  }

  /** `if (! empty($errors))`, `$meta ? … : …`: a helper of PHP looks for what its caller has handed over. */
  #isHandedOver(test: Expression, scope: Scope): boolean | undefined {
    const asked = test.is === 'call' && test.to.is === 'name' ? test.to.name.replace(/^\\/, '') : ''
    const [only, another] = test.is === 'call' ? test.args : []
    if (/^(?:isset|filled)$/.test(asked) && only && !another) return this.#isHandedOver(only.value, scope)
    if (/^(?:is_null|empty|blank)$/.test(asked) && only && !another) {
      const isThere = this.#isHandedOver(only.value, scope)
      return isThere === undefined ? undefined : !isThere
    }
    if (test.is !== 'name' || !scope.isGiven(test.name)) return undefined
    const value = scope.find(test.name)!
    if (value.is === 'constant' && value.value === null) return value.isSure ? false : undefined
    if (value.is === 'text') return hasHole(value.text) || value.text === '' ? undefined : true
    return value.is === 'object' || (value.is === 'list' && !value.open) ? sizeOf(value) > 0 : undefined
  }

  /** `route.isPublic`, where nothing of that was written for this one. */
  #isLeftOut(one: Extract<Expression, { is: 'member' }>, scope: Scope): boolean {
    if (!this.tracer.isStarting || !this.tracer.isSettled(one, scope)) return false
    const owner = oneOf(this.tracer.evaluate(one.of, scope))
    return owner.is === 'object' && !owner.type && owner.members.size > 0 && isLeftOut(owner, one.name)
  }
}

/** `if w.status == 0 { w.WriteHeader(200) }`: that is what the response has without it. */
const asksIfBegun = (test: Expression): boolean =>
  test.is === 'same' &&
  !test.not &&
  test.left.is === 'member' &&
  /^status(?:Code)?$/i.test(test.left.name) &&
  test.right.is === 'constant' &&
  test.right.value === 0

/** `if settings.User != "" && settings.Password != "" { … }`: a whole program has no password of its own unless it is set. */
const asksForPassword = ({ of, holds }: Extract<Expression, { is: 'choice' }>): boolean =>
  holds === 'all' &&
  of.every((one) => one.is === 'same' && one.not && one.right.is === 'text' && one.right.value === '') &&
  /user.*pass|pass.*user/i.test(JSON.stringify(of))

/** Whether some of these say yes, and others no. */
const differ = (values: readonly Value[]): boolean =>
  new Set(values.map((one) => (one.is === 'constant' && one.isSure ? Boolean(one.value) : undefined))).size >
  1

const isNull = (one: Expression): boolean => one.is === 'constant' && one.value === null
