import type { FunctionCode, Type } from '../../code'
import type { Native, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { type Located, oneOf, outside, Scope, type Value } from '../../program/values'
import { sourceOf } from '../handler-code'
import { statusesOf } from '../status'

// A program may have handlers of a type of its own, and middleware that is put around them when it starts:
// `for i := len(guards) - 1; i >= 0; i-- { next = guards[i](next) }`

/** What answers the request; a type of the program's own may have it in it. */
export function isWriter(value: Value | undefined, depth = 0): boolean {
  const one = oneOf(value)
  return one.is === 'object'
    ? depth < 3 && [...one.members.values()].some((part) => isWriter(part, depth + 1))
    : one.is === 'outside' && one.path === 'http.ResponseWriter'
}

/** `func (r *recorder) WriteHeader(status int) { r.status = status }`: it is sent once the handler has ended. */
export function statusKept(writer: Value | undefined): string | undefined {
  const one = oneOf(writer)
  const members = one.is === 'object' ? [...one.members] : []
  return members.flatMap(([name, part]) => (/status|code/i.test(name) ? statusesOf(part) : []))[0]
}

/** Stands for the handler that middleware was put around. */
export const nextHandler = 'own.Handler'

interface Passing {
  /** What the last middleware has handed on. */
  handed: readonly Value[] | undefined
  /** Answers instead of what stands for it. */
  handler?: Value
}

const passing = new Noted<Passing>()

export const passOn: Native = ({ tracer, args, module }) => {
  const now = passing.in(tracer)
  if (now?.handler) {
    // `r.Body = read(r)` for all of them says nothing of this one.
    if (now.handed) tracer.contract.bodyTypes.clear()
    return tracer.call(now.handler, [...(now.handed ?? args)], module)
  }
  if (now) now.handed = args
  return undefined
}

/** Follows middleware, or with a handler what answers in the end; gives what is handed on, if anything is. */
export function passedOnIn(
  tracer: Tracing,
  follow: () => void,
  handed?: readonly Value[],
  handler?: Value,
): readonly Value[] | undefined {
  const before = passing.in(tracer)
  const now: Passing = { handed, ...(handler && { handler }) }
  passing.set(tracer, now)
  try {
    follow()
  } finally {
    passing.set(tracer, before)
  }
  return now.handed
}

/** What each function was made with, so that those before many handlers are the same for all. */
const known = once(() => new Map<FunctionCode, Map<Scope | undefined, Map<string, Located<'function'>>>>())

const takenApart = new WeakMap<Value, readonly Value[]>()

/** The functions that a request meets one after the other, the handler last. */
export function inTurn(tracer: Tracing, value: Value): readonly Value[] {
  const known = takenApart.get(value) ?? partsOf(tracer, value)
  takenApart.set(value, known)
  return known
}

function partsOf(tracer: Tracing, value: Value): readonly Value[] {
  const found: Value[] = []
  let one = oneOf(value)
  while (one.is === 'function') {
    const next = nextOf(tracer, one)
    if (!next || found.length > 50) break
    // `if settings.IsClosed { app.Use(refuse) }`: what hands nothing on isn't there if anybody is to be answered.
    if (next.isCalled) found.push(withoutNext(tracer, one, next.name))
    one = next.handler
  }
  return found.length === 0 ? [value] : [...found, one]
}

/** The only handler that a function was put around, and what it is called there. */
function nextOf(
  tracer: Tracing,
  one: Located<'function'>,
): { name: string; handler: Located<'function'>; isCalled: boolean } | undefined {
  // `func(next Handler) Handler { return func(c *Context) error { return c.Page(503, closed) } }`
  const [[unused, after] = [], another] = one.scope.parent ? [...one.scope.names] : []
  const source = sourceOf(tracer, one)
  const found = [...namesAround(one.scope)].flatMap(([name, value]) => {
    const handler = oneOf(value)
    if (handler.is !== 'function' || handler.code === one.code || !isHandler(handler.code)) return []
    const calls = source.match(new RegExp(`(?<![\\w.])${name}\\(`, 'g'))?.length ?? 0
    return calls > 0 && calls === (source.match(handsOnTo(name))?.length ?? 0)
      ? [{ name, handler, isCalled: true }]
      : []
  })
  const handler = oneOf(after)
  const isLeftOut = unused && !another && !source.includes(unused) && handler.is === 'function'
  if (isLeftOut && isAlike(handler.code, one.code)) return { name: unused, handler, isCalled: false }
  return found.length === 1 ? found[0] : undefined
}

const isAlike = (one: FunctionCode, other: FunctionCode): boolean =>
  isHandler(one) &&
  JSON.stringify(one.parameters.map(({ type }) => type)) ===
    JSON.stringify(other.parameters.map(({ type }) => type))

/** `return next(c)`, `err := next(c)`: nothing else is made of what it gives back. */
const handsOnTo = (name: string) =>
  new RegExp(`(?:^|[{;])[ \\t]*(?:return |(?:if )?(?:_|err) :?= )?${name}\\(`, 'gm')

/** Variables of the functions around this one. */
function namesAround(scope: Scope): Map<string, Value> {
  const found = new Map<string, Value>()
  for (let one: Scope | undefined = scope; one?.parent; one = one.parent)
    for (const [name, value] of one.names) if (!found.has(name)) found.set(name, value)
  return found
}

/** It gets more than texts and numbers, and gives back no more than what went wrong. */
const isHandler = ({ parameters, returns }: FunctionCode): boolean =>
  !ofFramework.test(JSON.stringify(parameters)) &&
  parameters.some(({ type }) => type !== undefined && isHandedOver.test(JSON.stringify(type))) &&
  (returns === undefined || isError(returns))

/** Frameworks put their own handlers one after the other. */
const ofFramework = /"(?:(?:gin|echo|iris)\.Context|fiber\.Ctx)"/
const isHandedOver = /"(?:http\.Request|http\.ResponseWriter|[\w.]*(?:Context|Ctx|Request|Req))"/
const isError = (type: Type): boolean => type.is === 'named' && type.name === 'error'

/** The function as it is before any handler. */
function withoutNext(tracer: Tracing, one: Located<'function'>, name: string): Located<'function'> {
  const scope = new Scope(one.scope.module, one.scope)
  scope.names.set(name, outside(nextHandler))
  const made = { ...one, scope }
  const rest = [...one.scope.names].filter(([other]) => other !== name)
  if (!one.scope.names.has(name) || !rest.every(([, value]) => isPlain(value))) return made
  const ofCode = known(tracer).get(one.code) ?? new Map<Scope | undefined, Map<string, Located<'function'>>>()
  known(tracer).set(one.code, ofCode)
  const ofScope = ofCode.get(one.scope.parent) ?? new Map<string, Located<'function'>>()
  ofCode.set(one.scope.parent, ofScope)
  const key = JSON.stringify(rest)
  const before = ofScope.get(key) ?? made
  ofScope.set(key, before)
  return before
}

const isPlain = (value: Value): boolean =>
  value.is === 'text' || value.is === 'constant' || (value.is === 'list' && value.items.every(isPlain))
