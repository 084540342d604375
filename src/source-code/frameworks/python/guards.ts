import type { Expression, FunctionCode, Statement } from '../../code'
import type { Contract, Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Located, oneOf, shownBy, unknown, type Value } from '../../program/values'
import { elseMissed } from '../../sign-in/anonymous/things'
import { marksRefuse, mayRefuse } from '../../sign-in/refusing'
import { wrappedIn } from '../handler-code'
import { guardOf, outcomeOf } from './anonymous/guards'
import { guardOfAuth } from './flask-httpauth'
import { foreignDecorator, ofVisitor } from './foreign-decorators'

// What stands before a handler, or around it, does with an anonymous request.

/** Guards that look at the session of a visitor mean this cookie, or whatever else tells whose it is. */
export function nameSession({ guards }: Contract, ...sessions: readonly SignIn[]): void {
  for (const guard of guards) {
    if (!guard.by) continue
    const all = [guard.by, ...(guard.or ?? [])].flatMap((one) => (one === ofVisitor ? sessions : one))
    const [by, ...or] = new Set(all)
    delete guard.by
    if (by) Object.assign(guard, { by, or })
  }
}

/** What stands in the decorators above a handler. */
export function decoratorsOf(tracer: Tracing, handler: Located<'function'>): Guard[] {
  const inner = wrappedIn(shownBy(handler))
  // What is around it already is followed with it.
  const isAlone = handler.code === inner.code
  const found = guardsAbove(tracer, inner, isAlone)
  // `login_required(list)`
  const others = (handler.within?.split(' ') ?? []).filter(
    (path) => !inner.code.marks.some(({ name }) => path.replace('()', '').endsWith(name.split('.').at(-1)!)),
  )
  return [...others.flatMap((path) => foreignDecorator(path) ?? []), ...found]
}

/**
 * @param maker the decorator that this function stands in, which may bear the name of the one above it
 */
function guardsAbove(
  tracer: Tracing,
  view: Located<'function'>,
  isAlone: boolean,
  maker?: FunctionCode,
): Guard[] {
  return view.code.marks.flatMap((mark): Guard[] => {
    if (describes.test(mark.name)) return []
    const meant = mark.value ? oneOf(tracer.evaluate(mark.value, view.scope)) : unknown
    const one = meant.is === 'function' && meant.code === maker ? unknown : meant
    if (one.is === 'function') return isAlone ? [aroundAll(tracer, one, view)] : []
    if (one.is === 'outside' && one.data !== undefined) return []
    // `@Permissions.ADMIN.require(403)`: an object that a package has put around it.
    if (one.is === 'object' || one.is === 'instance') return isAlone ? [{ does: 'unknown' }] : []
    const path = one.is === 'outside' ? one.path : mark.name
    const args = JSON.stringify(mark.args)
    const guard = guardOfAuth(one, args) ?? foreignDecorator(path, args)
    if (guard) return [guard]
    const isStrict = soundsLikeGuard.test(mark.name) || marksRefuse(tracer, [mark], view.scope.module)
    return isStrict ? [{ does: 'unknown' }] : []
  })
}

/** `@Permissions.ADMIN.require(403)`, which can't be followed */
const soundsLikeGuard = /permission|(?<!o)auth(?!or)|\brole|\badmin|\.require[ds]?$/i

/** `@routes.get('/users')` says where a handler stands. */
const describes = /(?:^|[._])(?:route|get|post|put|patch|delete|head|options|websocket|errorhandler|wraps)$/i

/** `method_decorators = [signed_in]`: what is put around a handler is tried with one that lets all pass. */
export function aroundAll(tracer: Tracing, value: Value, view: Located<'function'>): Guard {
  const one = oneOf(value)
  const isKnown = one.is === 'outside' && one.data !== undefined
  const mayBe: Guard = { does: !isKnown && mayRefuse(tracer, one) ? 'unknown' : 'passes' }
  const tested = testOfUser(tracer, one)
  if (tested) return tested
  if (one.is === 'outside') return guardOfAuth(one, '') ?? foreignDecorator(one.path) ?? mayBe
  const next: Expression = {
    is: 'call',
    to: { is: 'name', name: 'call_next' },
    args: [],
    line: view.code.line,
  }
  const body: Statement[] = [{ is: 'return', value: next }]
  const open: Located<'function'> = { ...view, code: { ...view.code, body, marks: [] } }
  const around = one.is === 'function' ? oneOf(tracer.call(one, [open], view.scope.module)) : one
  if (around.is === 'outside') return aroundAll(tracer, around, view)
  if (around.is !== 'function') return mayBe
  const [foreign] = (around.within?.split(' ') ?? []).flatMap((path) => foreignDecorator(path) ?? [])
  if (foreign || around.code === open.code) return foreign ?? { does: 'passes' }
  // `@login_required` above the function that a decorator puts around a handler
  const above = guardsAbove(tracer, around, true, one.is === 'function' ? one.code : undefined)
  const own = guardOf(tracer, around)
  return (
    [...above, own].find(({ does }) => does === 'asks') ?? above.find(({ does }) => does !== 'passes') ?? own
  )
}

/** `user_passes_test(lambda user: user.is_staff)` */
function testOfUser(tracer: Tracing, one: Value): Guard | undefined {
  const isTest = one.is === 'outside' && /\.user_passes_test(?:\(\))+$/.test(one.path)
  const test = isTest ? oneOf((one.data as readonly Value[])[0]) : undefined
  if (test?.is !== 'function') return undefined
  const [user] = test.code.parameters
  const { gives } = outcomeOf(tracer, test, new Map(user && [[user.name, 'visitor']]))
  if (gives === elseMissed) return { does: 'asks some', by: ofVisitor }
  if (typeof gives === 'string' || gives.is !== 'plain') return { does: 'unknown' }
  return { does: gives.value ? 'passes' : 'asks' }
}

/** What the program's own decorators above a view want, if they refuse anonymous requests. */
export function signInOfMarks(
  tracer: Tracing,
  view: Located<'function'>,
  session: SignIn,
): Guard | undefined {
  for (const { value, name } of view.code.marks) {
    const one = value && !describes.test(name) ? oneOf(tracer.evaluate(value, view.scope)) : unknown
    if (one.is !== 'function' && one.is !== 'outside') continue
    const guard = aroundAll(tracer, one, view)
    if (/^asks/.test(guard.does))
      return { ...guard, by: guard.by && guard.by !== ofVisitor ? guard.by : session }
  }
  return undefined
}
