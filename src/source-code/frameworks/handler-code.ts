import type { FunctionCode, Statement } from '../code'
import type { Tracing } from '../program/natives'
import { allOf, type Located, oneOf, shownBy, type Value } from '../program/values'
import type { Route } from './routes'

export const sourceOf = ({ program }: Tracing, { code, scope }: Located<'function'>): string =>
  program.excerpt(scope.module.path, code.line, code.lastLine)

const endsInThrow = (body: readonly Statement[], isFailing: (name: string) => boolean): boolean => {
  const last = body.at(-1)
  if (last?.is === 'ways')
    return last.ways.every((one) => endsInThrow(one.body, isFailing)) && last.ways.at(-1)!.when === undefined
  const called = last?.is === 'do' && last.value.is === 'call' ? last.value.to : undefined
  return last?.is === 'throw' || (called !== undefined && 'name' in called && isFailing(`${called.name}`))
}

/**
 * `String crash() { throw new IllegalStateException(); }`
 * @param helpers what it calls on its way: the last of them may be what fails
 */
export function failsAlways({ body }: FunctionCode, helpers: readonly FunctionCode[] = []): boolean {
  const isFailing = (name: string) => {
    const meant = helpers.filter((one) => one.name === name)
    return meant.length > 0 && meant.every((one) => failsAlways(one))
  }
  return endsInThrow(body, isFailing) && !JSON.stringify(body).includes('"is":"return"')
}

const blind = new WeakMap<FunctionCode, boolean>()
const wordOf = (name: string) => new RegExp(`(?<![\\w$])${name.replace(/\W/g, '\\$&')}(?![\\w$])`)

/** Middleware that never looks at a request: `async (request, response, next) => { await connect(); next() }` */
export function isBlind(tracer: Tracing, one: Value): boolean {
  if (one.is !== 'function' || one.scope.module.language !== 'javascript') return false
  const known = blind.get(one.code)
  if (known !== undefined) return known
  const source = sourceOf(tracer, one)
  const [request, response, next = 0] = one.code.parameters.map(
    ({ name }) => source.split(wordOf(name)).length - 1,
  )
  const is = request === 1 && response === 1 && next > 1
  blind.set(one.code, is)
  return is
}

/** Functions among values, lists of them opened. */
export const handlersIn = (values: readonly Value[]): Value[] =>
  values.flatMap((value) => {
    // `isGet ? guards : [checkType, ...guards]`
    const lists = allOf(value).flatMap((one) => (one.is === 'list' ? [one.items] : []))
    const isListed = lists.length > 0 && lists.length === allOf(value).length
    const [longest = []] = lists.toSorted((one, other) => other.length - one.length)
    return isListed ? handlersIn(longest) : isOfAnyKind(value) ? [] : [value]
  })

/** `const guards: any[] = []`: what stands for whatever is in there says nothing beside the functions that follow. */
const isOfAnyKind = (value: Value): boolean =>
  value.is === 'outside' && value.data === undefined && /^(?:any|unknown)$/.test(value.path)

/** The handler without its wrappers, for its name, its source and its position. */
export function codeOf({ handlers, module, line }: Route): Located<'function'> | undefined {
  const found = handlers.map((one) => functionIn(one))
  // Where one handler writes the answers of all, what was written right here is meant.
  const isHere = (one: Located<'function'> | undefined) =>
    one?.code.name === '' && one.scope.module === module && one.code.line >= line
  return found.findLast(isHere) ?? found.at(-1)
}

/** Where the handler of a route is defined. */
export function definedAt(route: Route): { file: string; line: number } | undefined {
  const handler = codeOf(route)
  return handler && { file: handler.scope.module.path, line: handler.code.line }
}

function functionIn(value: Value | undefined): Located<'function'> | undefined {
  const one = oneOf(value)
  if (one.is === 'function') return wrappedIn(shownBy(one))
  const isAnswer = (arg: Value) => arg.is === 'function' && !isAround(arg.code)
  return one.is === 'outside' ? functionIn(one.args?.findLast(isAnswer)) : undefined
}

/** `func(next chain.Handler) chain.Handler` gets the next handler, and gives back one that stands before it. */
export const isAround = ({ parameters: [next, ...others], returns }: FunctionCode): boolean =>
  others.length === 0 &&
  next?.type?.is === 'named' &&
  returns?.is === 'named' &&
  next.type.name === returns.name &&
  /\.Handler(?:Func)?$/.test(returns.name)

const mostWrappers = 40

/** `catchErrors(async (req, res) => …)`: what is wrapped was written for this operation. */
export function wrappedIn(handler: Located<'function'>, depth = 0): Located<'function'> {
  const { scope, name, self } = handler
  // `answer(list).serve` in Go, where `answer` is a type of functions
  if (self?.is === 'function') return wrappedIn(self, depth + 1)
  if (scope === scope.module.scope || depth > mostWrappers) return handler
  const inner = [...scope.names].flatMap(([given, one]) => {
    // `const member = app.get('guards.member')` beside a handler is not in it.
    const isWrapped =
      !scope.isFixed(given) &&
      one.is === 'function' &&
      one.code.parameters.length > 0 &&
      one.scope !== scope &&
      // `tryRoute(list, (error, res) => …)`: that one answers in its place.
      !/^_?err/.test(one.code.parameters[0]!.name)
    return isWrapped ? [one] : []
  })
  const [only, ...others] = inner
    .filter((one) => one !== handler)
    .map((one) => wrappedIn({ ...one, ...(name && { name }) }, depth + 1))
  // `next := handler; for … { next = guards[i](next) }`: all of them lead to the same one.
  return only && others.every(({ code }) => code === only.code) ? only : handler
}
