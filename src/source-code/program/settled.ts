import type { Expression } from '../code'
import type { Following } from './following'
import type { Members } from './members'
import { oneOf, type Scope, text, textOf, type Value } from './values'

/** Tells whether the code settles what an expression is: no way through it leads to another value. */
export class Settled {
  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
  ) {}

  /** Whether this is a field that a struct literal of Go leaves out: it is empty. */
  isEmpty(one: Expression, scope: Scope): boolean {
    if (scope.module.language !== 'go' || one.is !== 'member' || !this.isSettled(one, scope)) return false
    const owner = this.tracer.evaluate(one.of, scope)
    return owner.is === 'object' && this.members.leavesOut(owner, one.name)
  }

  /** Whether its value is surely the known one: a literal, or an argument that was not changed. */
  isSettled(one: Expression, scope: Scope): boolean {
    if (one.is === 'text' || one.is === 'constant') return true
    if (one.is === 'name') return scope.isGiven(one.name) || this.#isConstant(one.name, scope)
    if (isConstantName(one) && this.tracer.evaluate(one.of, scope).is === 'type') return true
    if (one.is === 'call') {
      const given = this.handedOut(one, scope)
      return given !== undefined && this.isSettled(given, scope)
    }
    if (one.is !== 'member' && one.is !== 'item') return false
    const home = scope.module.language === 'go' && one.is === 'member' && this.tracer.evaluate(one.of, scope)
    // `http.MethodGet`, `routes.Kind`
    if (home && home.is === 'outside' && /^[a-z]\w*$/.test(home.path)) return true
    if (home && home.is === 'module') return home.modules.some(({ scope: own }) => own.isGiven(one.name))
    if (one.is === 'member' && this.#isOfClass(one, scope)) return true
    if (!this.isSettled(one.of, scope)) return this.#isOfTable(one, scope)
    const isNamed = one.is === 'member' || this.isSettled(one.at, scope)
    const name =
      one.is === 'member' ? one.name : isNamed ? textOf(this.tracer.evaluate(one.at, scope)) : undefined
    const owner = this.tracer.evaluate(one.of, scope)
    return name !== undefined && owner.is === 'object' && !owner.open && !this.members.isUnsure(owner, name)
  }

  /** `routes[name]`, where a loop goes through a table that a script has made: what was written there. */
  #isOfTable(one: Expression, scope: Scope): boolean {
    if (scope.module.language !== 'javascript' || one.is !== 'item' || one.of.is !== 'name') return false
    if (!scope.isFixed(one.of.name) || !this.isSettled(one.at, scope)) return false
    const [owner, name] = [this.tracer.evaluate(one.of, scope), textOf(this.tracer.evaluate(one.at, scope))]
    return owner.is === 'object' && name !== undefined && owner.members.has(name)
  }

  /** `route.Method()`, which only gives what the struct holds, is that. */
  handedOut({ to, args }: Extract<Expression, { is: 'call' }>, scope: Scope): Expression | undefined {
    if (scope.module.language !== 'go' || to.is !== 'member' || args.length > 0) return undefined
    const method = oneOf(this.tracer.evaluate(to, scope))
    if (method.is !== 'function') return undefined
    const [only, another] = method.code.body
    const given = only?.is === 'return' && !another ? only.value : undefined
    const isOwn =
      given?.is === 'member' && given.of.is === 'name' && given.of.name === method.code.receiver?.name
    return isOwn ? { ...given, of: to.of } : undefined
  }

  /** `self.is_open`: in Python, read from the class until the object is given a value of its own. */
  #isOfClass({ of, name }: Extract<Expression, { is: 'member' }>, { module, object }: Scope): boolean {
    return (
      module.language === 'python' &&
      of.is === 'name' &&
      of.name === 'self' &&
      object?.is === 'object' &&
      object.type !== undefined &&
      !object.open &&
      !object.members.has(name) &&
      !this.members.isUnsure(object, name)
    )
  }

  /** Whether a constant of a package of Go is meant, in whatever file it stands. */
  #isConstant(name: string, scope: Scope): boolean {
    if (scope.module.language !== 'go' || scope.find(name)) return false
    return this.tracer.names.packages.siblings(scope.module).some(({ scope: own }) => own.isGiven(name))
  }

  /** In Go, a text that a struct literal leaves out is empty. */
  filled(one: Expression, scope: Scope): Value {
    const value = this.tracer.evaluate(one, scope)
    return typeNameOf(value) === 'string' && this.isLeftOut(one, scope) ? text('') : value
  }

  /** In Go, a field that a struct literal leaves out has its zero value, unless it may have been set later. */
  isLeftOut(one: Expression, scope: Scope): boolean {
    if (scope.module.language !== 'go' || one.is !== 'member') return false
    const owner = this.tracer.evaluate(one.of, scope)
    return (
      owner.is === 'object' &&
      !this.members.isUnsure(owner, one.name) &&
      this.members.leavesOut(owner, one.name)
    )
  }
}

/** `Methods.GET`: a constant by its spelling, never assigned again. */
const isConstantName = (one: Expression): one is Extract<Expression, { is: 'member' }> =>
  one.is === 'member' && /^[A-Z][A-Z\d_]*$/.test(one.name)

export const typeNameOf = (value: Value): string =>
  value.is === 'instance' && value.typed.type.is === 'named' ? value.typed.type.name : ''
