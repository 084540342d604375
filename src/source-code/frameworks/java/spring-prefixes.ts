/*
 * Works out which path stands before the addresses of a Spring controller. `readPrefixes` runs a
 * type's configuring methods through the tracer, and the handlers in `springPrefixes` catch the
 * calls made there and append a path with its test to the list that belongs to the tracer.
 * `prefixFor` goes through that list in order, so a prefix counts only for controllers asked about
 * after it was read. A test is either a selector of the framework or a function of the program,
 * which is evaluated with the controller's type and module as its argument.
 */
import type { TypeCode } from '../../code'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  decided,
  hasHole,
  hole,
  type Located,
  type Module,
  membersOf,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  Scope,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { methodOf } from '../marks'
import { withSettings } from './settings'

// `configurer.addPathPrefix("/api", HandlerTypePredicate.forAnnotation(RestController.class))`

/** Whether something holds for a controller; undefined when only the program can tell. */
type Test = (type: TypeCode, module: Module, tracer: Tracing) => boolean | undefined

interface Prefix {
  path: string
  holds: Test
}

const configurer = 'PathMatchConfigurer'

const prefixesOf = once((): Prefix[] => [])

/** Looks for a method that says it, as `WebMvcConfigurer` has one, and for things that have such a method. */
export function readPrefixes(tracer: Tracing, type: TypeCode, module: Module): void {
  for (const code of type.methods) {
    if (
      code.returns?.is === 'named' &&
      /^Web(?:Mvc|Flux)(?:Configurer|Registrations)$/.test(code.returns.name)
    ) {
      // No call in the code leads to the members of what is made here, so each function among them
      // is called directly. They get the made object as `self` and instances of their parameter
      // types, or unknown for a parameter without a type.
      const made = tracer.call(methodOf(code, type, module), [], module)
      for (const one of membersOf(made).values()) {
        if (one.is !== 'function') continue
        const args = one.code.parameters.map(({ type }) =>
          type ? tracer.instance({ type, module }) : unknown,
        )
        tracer.call({ ...one, self: made }, args, module)
      }
    }
    const takesIt = code.parameters.some((one) => one.type?.is === 'named' && one.type.name === configurer)
    // The argument carries the configurer's name, so that `addPathPrefix` called on it inside the
    // method reaches the handler registered under that name.
    if (takesIt && code.body.length > 0)
      tracer.call(methodOf(code, type, module), [outside(configurer)], module)
  }
}

// ---- Tests that the framework has

const predicate = 'HandlerTypePredicate'
/**
 * Anything that is neither a function nor a predicate with a test, a missing value included, gives
 * a test that stays undecided, so that `prefixFor` neither applies nor skips the prefix.
 */
const testIn = (value: Value | undefined): Test => {
  const one = oneOf(value)
  if (one.is === 'function') return asking(one)
  return one.is === 'outside' && one.path === predicate && one.data ? (one.data as Test) : () => undefined
}

/**
 * Takes class literals, texts, lists of these to any depth, and outside values by their first
 * type; a value of another kind adds no name.
 */
const namesIn = (values: readonly Value[]): string[] =>
  values.flatMap((one) => {
    if (one.is === 'type') return [one.code.name]
    if (one.is === 'text') return [one.text]
    if (one.is === 'list') return namesIn(one.items)
    const type = one.is === 'outside' ? one.types?.[0]?.type : undefined
    return type?.is === 'named' ? [type.name] : []
  })

/** Others are left open. */
const selectors: Record<string, (values: readonly Value[]) => Test> = {
  Annotation: (values) => {
    const names = namesIn(values)
    return ({ marks }) => marks.some(({ name }) => names.includes(name))
  },
  BasePackage: (values) => {
    const names = namesIn(values)
    // The dot keeps to whole package parts: `shop` covers `shop` and `shop.cars`, but not
    // `shopping`.
    return (_, { code: { space } }) => names.some((name) => space === name || space.startsWith(`${name}.`))
  },
  AnyHandlerType: () => () => true,
}

// ---- Tests of the program's own

const asked = 'java.Class'
const typeAsked = (value: Value | undefined) =>
  (oneOf(value) as Outside).data as { code: TypeCode; module: Module } | undefined

/** `type -> type.isAnnotationPresent(RestController.class) && type.getPackageName().startsWith("shop")` */
function asking({ code, scope, self }: Located<'function'>): Test {
  return (type, module, tracer) => {
    const last = code.body.at(-1)
    // Only a body that ends in a return with a value can be evaluated; otherwise the answer stays
    // open.
    if (last?.is !== 'return' || !last.value) return undefined
    const inner = new Scope(scope.module, scope, self)
    // The function's parameter becomes a `java.Class` value, so calls on it such as
    // `getPackageName()` reach the handlers for that name. The new scope lies on the function's
    // own, which keeps the names around it readable.
    inner.give(code.parameters[0]?.name ?? '', outside(asked, { data: { code: type, module } }))
    return tracer.holds(last.value, inner)
  }
}

/** `**.controller.admin.**`, where `**` stands for any parts. */
function fits([first, ...rest]: readonly string[], [own, ...others]: readonly string[]): boolean {
  if (first === undefined) return own === undefined
  // `**` first tries to stand for nothing, then gives up one part and tries again. With
  // `**.admin.**` and `shop.admin.cars`, it passes over `shop`, `admin` fits itself, and the last
  // `**` takes `cars` until both lists are empty.
  if (first === '**')
    return (
      fits(rest, own === undefined ? [] : [own, ...others]) ||
      (own !== undefined && fits(['**', ...rest], others))
    )
  // `*` and `?` become their regular expression forms and other signs are escaped, so `Car*` fits
  // `CarApi` as a whole part.
  const source = first.replace(/\W/g, (sign) => (sign === '*' ? '.*' : sign === '?' ? '.' : `\\${sign}`))
  return own !== undefined && new RegExp(`^${source}$`).test(own) && fits(rest, others)
}

const compared =
  (holds: (own: string, other: string) => boolean): Native =>
  ({ self, args }) => {
    const one = oneOf(self)
    const other = plainTextOf(args[0])
    // A text that can't be read makes the answer unknown, not false, which would wrongly rule the
    // prefix out.
    return one.is === 'outside' && other !== undefined ? decided(holds(String(one.data), other)) : unknown
  }

const name = 'java.Name'
const textAsked = (value: Value | undefined): string | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === name ? String(one.data) : plainTextOf(value)
}

const asksMark: Native = ({ tracer, self, args }) => {
  const about = typeAsked(self)
  return about ? decided(selectors.Annotation!(args)(about.code, about.module, tracer) === true) : unknown
}

const nameGiven =
  (read: (about: { code: TypeCode; module: Module }) => string): Native =>
  ({ self }) => {
    const about = typeAsked(self)
    return about ? outside(name, { data: read(about) }) : unknown
  }

const matches: Native = ({ args }) => {
  const [pattern, own] = args.map(textAsked)
  return pattern === undefined || own === undefined
    ? unknown
    : decided(fits(pattern.split(/[./]/), own.split(/[./]/)))
}

// ---- What stands before addresses

const add = (call: Call, path: string, test: Value | undefined): void => {
  const { tracer, module } = call
  // Settings are filled in now, because they are looked up for the module that makes the call, and
  // `prefixFor` knows only the controller's.
  prefixesOf(tracer).push({ path: withSettings(tracer.program, path, module.path), holds: testIn(test) })
}

/** What stands before all that a controller answers. */
export function prefixFor(tracer: Tracing, type: TypeCode, module: Module): string {
  for (const { path, holds } of prefixesOf(tracer)) {
    const does = holds(type, module, tracer)
    // The first prefix that holds wins, so an undecided one ends the search: no later one could be
    // named with certainty. A path with a hole matters only if its test holds.
    if (does === undefined || (does && hasHole(path))) return `/${hole('basePath')}`
    if (does) return path
  }
  return ''
}

export const springPrefixes: Knowledge['calls'] = {
  [`${configurer}.addPathPrefix`]: (call) => {
    add(call, pathIn(call.args[0]), call.args[1])
    return call.self
  },
  // `mapping.setPathPrefixes(Map.of("/api", …))`
  'any.setPathPrefixes': (call) => {
    for (const [path, test] of membersOf(call.args[0])) add(call, path, test)
    return unknown
  },
  ...Object.fromEntries(
    Object.entries(selectors).map(([name, select]) => [
      `${predicate}.for${name}`,
      ({ args }: Call) => outside(predicate, { data: select(args) }),
    ]),
  ),
  ...methodsOf([asked], {
    isAnnotationPresent: asksMark,
    ...each(
      'getPackage getPackageName',
      nameGiven(({ module }) => module.code.space),
    ),
    ...each(
      'getName getCanonicalName getTypeName',
      nameGiven(({ code, module }) => `${module.code.space}.${code.name}`),
    ),
    getSimpleName: nameGiven(({ code }) => code.name),
  }),
  ...methodsOf([name], {
    getName: ({ self }) => self,
    startsWith: compared((own, other) => own.startsWith(other)),
    endsWith: compared((own, other) => own.endsWith(other)),
    contains: compared((own, other) => own.includes(other)),
    equals: compared((own, other) => own === other),
  }),
  ...each('AntPathMatcher.match AntPathMatcher().match', matches),
}
