import type { TypeCode } from '../../code'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  constant,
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
    if (takesIt && code.body.length > 0)
      tracer.call(methodOf(code, type, module), [outside(configurer)], module)
  }
}

// ---- Tests that the framework has

const predicate = 'HandlerTypePredicate'
const testOf = (holds: Test): Value => outside(predicate, { data: holds })
const testIn = (value: Value | undefined): Test => {
  const one = oneOf(value)
  if (one.is === 'function') return asking(one)
  return one.is === 'outside' && one.path === predicate && one.data ? (one.data as Test) : () => undefined
}

const isTest = (value: Value | undefined) => (oneOf(value) as { data?: unknown }).data !== undefined

const namesIn = (values: readonly Value[]): string[] =>
  values.flatMap((one) => {
    if (one.is === 'type') return [one.code.name]
    if (one.is === 'text') return [one.text]
    if (one.is === 'list') return namesIn(one.items)
    const type = one.is === 'outside' ? one.types?.[0]?.type : undefined
    return type?.is === 'named' ? [type.name] : []
  })

const isIn = (space: string, wanted: string) => space === wanted || space.startsWith(`${wanted}.`)

const selectors: Record<string, (values: readonly Value[]) => Test> = {
  Annotation: (values) => {
    const names = namesIn(values)
    return ({ marks }) => marks.some(({ name }) => names.includes(name))
  },
  BasePackage: (values) => {
    const names = namesIn(values)
    return (_, { code: { space } }) => names.some((name) => isIn(space, name))
  },
  BasePackageClass: (values) => {
    const spaces = values.flatMap((one) => (one.is === 'type' ? [one.module.code.space] : []))
    return (_, { code: { space } }) => spaces.some((name) => isIn(space, name))
  },
  AssignableType: (values) => {
    const names = namesIn(values)
    return ({ name, bases }) =>
      names.includes(name) || bases.some((one) => one.is === 'named' && names.includes(one.name))
  },
  AnyHandlerType: () => () => true,
}

/** Any or all of several tests. */
const joined =
  (tests: readonly Test[], enough: boolean): Test =>
  (...about) => {
    const found = tests.map((test) => test(...about))
    return found.includes(enough) ? enough : found.includes(undefined) ? undefined : !enough
  }

// ---- Tests of the program's own

const asked = 'java.Class'
const typeAsked = (value: Value | undefined) =>
  (oneOf(value) as Outside).data as { code: TypeCode; module: Module } | undefined

/** `type -> type.isAnnotationPresent(RestController.class) && type.getPackageName().startsWith("shop")` */
function asking({ code, scope, self }: Located<'function'>): Test {
  return (type, module, tracer) => {
    const last = code.body.at(-1)
    if (last?.is !== 'return' || !last.value) return undefined
    const inner = new Scope(scope.module, scope, self)
    inner.give(code.parameters[0]?.name ?? '', outside(asked, { data: { code: type, module } }))
    return tracer.holds(last.value, inner)
  }
}

/** `**.controller.admin.**`, where `**` stands for any parts. */
function fits([first, ...rest]: readonly string[], [own, ...others]: readonly string[]): boolean {
  if (first === undefined) return own === undefined
  if (first === '**')
    return (
      fits(rest, own === undefined ? [] : [own, ...others]) ||
      (own !== undefined && fits(['**', ...rest], others))
    )
  const source = first.replace(/\W/g, (sign) => (sign === '*' ? '.*' : sign === '?' ? '.' : `\\${sign}`))
  return own !== undefined && new RegExp(`^${source}$`).test(own) && fits(rest, others)
}

const compared =
  (holds: (own: string, other: string) => boolean): Native =>
  ({ self, args }) => {
    const one = oneOf(self)
    const other = plainTextOf(args[0])
    return one.is === 'outside' && other !== undefined ? decided(holds(String(one.data), other)) : unknown
  }

const name = 'java.Name'
const textAsked = (value: Value | undefined): string | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === name ? String(one.data) : plainTextOf(value)
}

/** `AnnotationUtils.findAnnotation(type, RestController.class)` asks the same as the type's own methods. */
const marked =
  (found: (is: boolean) => Value): Native =>
  ({ tracer, self, args }) => {
    const [type, ...names] = self && typeAsked(self) ? [self, ...args] : args
    const about = typeAsked(type)
    return about ? found(selectors.Annotation!(names)(about.code, about.module, tracer) === true) : unknown
  }
const asksMark = marked(decided)
const givesMark = marked((is) => (is ? outside('Annotation', { data: true }) : constant(null)))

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
  prefixesOf(tracer).push({ path: withSettings(tracer.program, path, module.path), holds: testIn(test) })
}

/** What stands before all that a controller answers. */
export function prefixFor(tracer: Tracing, type: TypeCode, module: Module): string {
  for (const { path, holds } of prefixesOf(tracer)) {
    const does = holds(type, module, tracer)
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
    Object.entries(selectors).flatMap(([name, select]) => [
      [`${predicate}.for${name}`, ({ args }: Call) => testOf(select(args))],
      [
        `${predicate}.${name[0]!.toLowerCase()}${name.slice(1)}`,
        ({ self, args }: Call) =>
          testOf(joined([...(isTest(self) ? [testIn(self)] : []), select(args)], true)),
      ],
    ]),
  ),
  ...methodsOf([predicate], {
    ...each('builder build', ({ self }: Call) => self),
    and: ({ self, args }) => testOf(joined([testIn(self), testIn(args[0])], false)),
    or: ({ self, args }) => testOf(joined([testIn(self), testIn(args[0])], true)),
    negate: ({ self }) => {
      const test = testIn(self)
      return testOf((...about) => {
        const holds = test(...about)
        return holds === undefined ? undefined : !holds
      })
    },
  } satisfies Record<string, Native>),
  ...methodsOf([asked], {
    isAnnotationPresent: asksMark,
    ...each('getAnnotation getDeclaredAnnotation', givesMark),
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
  'AnnotationUtils.findAnnotation': givesMark,
  ...each('AnnotatedElementUtils.hasAnnotation AnnotatedElementUtils.isAnnotated', asksMark),
  ...methodsOf([name], {
    getName: ({ self }) => self,
    startsWith: compared((own, other) => own.startsWith(other)),
    endsWith: compared((own, other) => own.endsWith(other)),
    contains: compared((own, other) => own.includes(other)),
    equals: compared((own, other) => own === other),
  }),
  ...each('AntPathMatcher.match AntPathMatcher().match', matches),
}
