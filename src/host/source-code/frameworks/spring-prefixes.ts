/*
 * Collects the path prefixes that a Spring program sets through `addPathPrefix` and tells which
 * one stands before a given controller. `readPrefixes` traces the configuring methods, and the
 * traced `addPathPrefix` calls store a path with a test for controllers. `prefixFor` consults that
 * list, so it has to run after the configuration of the whole program was read.
 */
import type { TypeCode } from '../code'
import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { hasHole, hole, type Module, oneOf, outside, pathIn, type Value } from '../program/values'
import { each } from '../types/basics'
import { withSettings } from './java-settings'
import { methodOf } from './marks'

// `configurer.addPathPrefix("/api", HandlerTypePredicate.forAnnotation(RestController.class))`

interface Prefix {
  path: string
  /** Whether it stands before the methods of this controller; undefined when only the program can tell. */
  holds(type: TypeCode, module: Module): boolean | undefined
}

const configurer = 'PathMatchConfigurer'

const prefixesOf = ({ found }: Tracing): Prefix[] => {
  const known = (found.get('spring prefixes') as Prefix[] | undefined) ?? []
  // The list lives in `found` of the tracer. Storing it at once makes later callers get the same
  // array, so what `add` pushes is kept.
  found.set('spring prefixes', known)
  return known
}

/** Looks for a method that says it, as `WebMvcConfigurer` has one. */
export function readPrefixes(tracer: Tracing, type: TypeCode, module: Module): void {
  for (const code of type.methods) {
    const takesIt = code.parameters.some((one) => one.type?.is === 'named' && one.type.name === configurer)
    // A method without a body, as an interface declares it, has nothing to trace.
    if (takesIt && code.body.length > 0)
      tracer.call(methodOf(code, type, module), [outside(configurer)], module)
  }
}

/**
 * Takes names from classes, from texts and from outside values with a named type; others are
 * skipped.
 */
const namesIn = (values: readonly Value[]): string[] =>
  values.flatMap((one) => {
    if (one.is === 'type') return [one.code.name]
    if (one.is === 'text') return [one.text]
    const type = one.is === 'outside' ? one.types?.[0]?.type : undefined
    return type?.is === 'named' ? [type.name] : []
  })

function holding(test: Value | undefined, { tracer }: Call): Prefix['holds'] {
  const one = oneOf(test)
  if (one.is === 'outside') {
    const names = namesIn(one.args ?? [])
    if (/forAnnotation\(\)$/.test(one.path))
      return ({ marks }) => marks.some(({ name }) => names.includes(name))
    // The dot keeps neighbours apart: `org.shop` covers `org.shop.web` but not `org.shopping`.
    if (/forBasePackage\(\)$/.test(one.path))
      return (_, { code: { space } }) => names.some((name) => space === name || space.startsWith(`${name}.`))
    if (/forAnyHandlerType\(\)$/.test(one.path)) return () => true
  }
  // Without a test that can be read the answer is undefined, not false, so `prefixFor` marks the
  // path as uncertain.
  if (one.is !== 'function') return () => undefined
  const { code, scope } = one
  const source = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  const [, annotation] =
    /\b(?:isAnnotationPresent|hasAnnotation|getAnnotation)\(\s*(?:\w+,\s*)?(\w+)\.class/.exec(source) ?? []
  // `&& type.getPackageName().startsWith("org.shop")`
  const inSpace = /&&\s*\w+\.getPackage(?:Name\(\)|\(\)\.getName\(\))\.startsWith\("([\w.]+)"\)/.exec(source)
  // The package condition is cut out before looking for `&&` and `||`. If one is left over, the
  // test asks for more than is understood here, and the answer stays open.
  const rest = inSpace ? source.replace(inSpace[0], '') : source
  if (!annotation || /&&|\|\|/.test(rest)) return () => undefined
  return ({ marks }, { code: { space } }) =>
    marks.some(({ name }) => name === annotation) && (!inSpace || space.startsWith(inSpace[1]!))
}

const add: Native = (call) => {
  const path = withSettings(call.tracer.program, pathIn(call.args[0]))
  prefixesOf(call.tracer).push({ path, holds: holding(call.args[1], call) })
  return call.self
}

/** What stands before all that a controller answers. */
export function prefixFor(tracer: Tracing, type: TypeCode, module: Module): string {
  for (const { path, holds } of prefixesOf(tracer)) {
    const does = holds(type, module)
    // An undecided test ends the search too, since a later prefix might wrongly win. The hole says
    // that something unknown may stand there.
    if (does === undefined || (does && hasHole(path))) return `/${hole('basePath')}`
    if (does) return path
  }
  return ''
}

export const springPrefixes: Knowledge['calls'] = each(`${configurer}.addPathPrefix`, add)
