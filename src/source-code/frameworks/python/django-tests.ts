/*
 * Walks a permission test with an anonymous user in the request, and gives true only where each
 * path it can follow ends in a refusal. `saysNo` binds the parameters; within it `follow` goes
 * through statements, `choose` weighs branches and `fails` judges single expressions, going back
 * to `saysNo` for functions they call. They share one scope per call, so statements must be taken
 * in order. Whatever can't be made out counts as not refusing.
 */
import type { Expression, Statement, Way } from '../../code'
import type { Tracing } from '../../program/natives'
import {
  decided,
  type Located,
  object,
  oneOf,
  Scope,
  sure,
  typedIn,
  unknown,
  type Value,
} from '../../program/values'
import { anonymousUser, noKey } from './django-permissions'

// `test_func` of a view says whom it lets in. It is asked about an anonymous request: where it refuses that whatever else is so,
// a sign-in is required.

const deepest = 4
const no = decided(false)

/** @param view what the test calls itself */
export function failsAnonymous(
  tracer: Tracing,
  test: Located<'function'>,
  view: Located<'object'>,
  method: string,
): boolean {
  const request = object([
    ['method', sure(method)],
    ['user', anonymousUser],
  ])
  const self: Located<'object'> = { ...view, members: new Map([...view.members, ['request', request]]) }
  return saysNo(tracer, { ...test, self }, [], 0)
}

/** Whether all ways through a function end with a no. */
function saysNo(
  tracer: Tracing,
  { code, scope: home, self }: Located<'function'>,
  args: readonly Value[],
  depth: number,
): boolean {
  // Also ends tests that call themselves: past five levels nothing is taken as proved.
  if (depth > deepest) return false
  const scope = new Scope(home.module, home, self)
  for (const [at, { name, type }] of code.parameters.entries())
    scope.names.set(name, args[at] ?? (type ? tracer.instance(typedIn(scope, type)) : unknown))
  const fails = (one: Expression): boolean => {
    if (tracer.holds(one, scope) === false) return true
    // With `all`, one part that refuses is enough; otherwise each part has to.
    if (one.is === 'choice' && one.holds)
      return one.holds === 'all' ? one.of.some(fails) : one.of.every(fails)
    // `self.get_object().owner == self.request.user`
    if (one.is === 'same' && !one.not)
      return [one.left, one.right].some((side) => {
        const value = oneOf(tracer.evaluate(side, scope))
        return value === anonymousUser || value === noKey
      })
    if (one.is !== 'call') return false
    const asked = oneOf(tracer.evaluate(one.to, scope))
    const given = () => one.args.map(({ value }) => tracer.evaluate(value, scope))
    return (
      asked.is === 'function' &&
      one.args.every(({ name }) => !name) &&
      saysNo(tracer, asked, given(), depth + 1)
    )
  }
  const follow = (body: readonly Statement[]): 'no' | 'yes' | 'goes on' => {
    for (const one of body) {
      if (one.is === 'return') return one.value && fails(one.value) ? 'no' : 'yes'
      if (one.is === 'ways') {
        const found = choose(one.ways)
        if (found !== 'goes on') return found
      } else if ((one.is === 'set' && 'name' in one.to) || (one.is === 'let' && typeof one.to === 'string')) {
        const name = typeof one.to === 'string' ? one.to : (one.to as { name: string }).name
        // A refusal is stored as a plain false, so that `ok = self.request.user == owner` followed
        // by `return ok` still ends in a no.
        const value = one.value && (fails(one.value) ? no : tracer.evaluate(one.value, scope))
        scope.names.set(name, value ?? unknown)
      } else if (one.is !== 'do') return 'yes'
    }
    return 'goes on'
  }
  const choose = (ways: readonly Way[]): 'no' | 'yes' | 'goes on' => {
    const before = new Map(scope.names)
    // True while control may still get past these ways. `if x: return False` with an unknown `x`
    // leaves it true, so the statements after it decide; with `else: return False` added, the
    // result is 'no'.
    let isLeft = true
    let found: 'no' | 'yes' | 'goes on' = 'no'
    for (const { when, body } of ways) {
      // A condition that refuses is false for this user, so its way is skipped. Undefined means it
      // may go either way.
      const holds = when ? !fails(when) && tracer.holds(when, scope) : true
      if (holds === false) continue
      const end = follow(body)
      if (end === 'yes') return end
      if (end === 'goes on') found = end
      isLeft = !holds
      if (!isLeft) break
    }
    // What was done on one way may be so afterwards, or as it was.
    for (const [name, value] of scope.names) if (before.get(name) !== value) scope.names.set(name, unknown)
    return isLeft ? 'goes on' : found
  }
  return follow(code.body) === 'no'
}
