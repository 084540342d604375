import type { FunctionCode, TypeCode } from '../code'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import { type Module, oneOf, outside, textOf, type Value } from '../program/values'
import { each } from '../types/basics'
import { refuses } from './java-filters'
import { opensToAll } from './java-marks'

// Code that stands before controllers and sends away who has not signed in: which of them it means.

/** One that looks for a mark of a method, as far as its code names that. */
const asksForMark =
  /\b(?:getMethodAnnotation|hasMethodAnnotation|getAnnotation|isAnnotationPresent|findAnnotation)\(\s*(?:\w+,\s*)?(\w+)\.class/g
const asksForPath = /\bget(?:RequestUR[IL]|ServletPath|PathInfo|Path|AbsolutePath|UriInfo)\(\)|\bSaRouter\b/

/**
 * Whether it lets nobody through but who has signed in, and whom a mark of a method lets in.
 * @param passes whether it seems to let people through who show nothing; one that looks for such a mark means all others
 */
export function isStrict(source: string, passes = false): boolean {
  const names = [...source.matchAll(asksForMark)].map(([, name]) => ({ name: name!, args: [], line: 0 }))
  return (
    refuses.test(source) &&
    !asksForPath.test(source) &&
    names.every(opensToAll) &&
    (names.length > 0 || !passes)
  )
}

export const sourceOf = (
  { program }: Tracing,
  { path }: Module,
  { line, lastLine }: TypeCode | FunctionCode,
) => program.excerpt(path, line, lastLine)

// ---- Interceptors of Spring

interface Pattern {
  paths: readonly string[]
  asks: boolean
}

/** Of several patterns the first that fits holds; one without paths fits all. */
export type Interceptor = Pattern[]

export function interceptorsOf({ found }: Tracing): Interceptor[] {
  const known = (found.get('spring interceptors') as Interceptor[] | undefined) ?? []
  found.set('spring interceptors', known)
  return known
}

const isGuard = (tracer: Tracing, value: Value | undefined): boolean => {
  const one = oneOf(value)
  const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return meaning?.is === 'defined' && isStrict(sourceOf(tracer, meaning.module, meaning.code))
}

/** `registry.addInterceptor(signedIn).addPathPatterns("/api/**").excludePathPatterns("/api/login")` */
const addInterceptor: Native = ({ tracer, args }) => {
  const patterns: Interceptor = [{ paths: [], asks: true }]
  if (isGuard(tracer, args[0])) interceptorsOf(tracer).push(patterns)
  return outside('spring.interceptor', { data: patterns })
}

const patternsIn = ({ self }: Call): Interceptor => {
  const one = oneOf(self)
  return one.is === 'outside' ? ((one.data as Interceptor | undefined) ?? []) : []
}

const textsIn = ({ args }: Call): string[] =>
  args.flatMap((one) => (one.is === 'list' ? one.items : [one])).flatMap((one) => textOf(one) ?? [])

export const springInterceptors: Record<string, Native> = {
  'any.addInterceptor': addInterceptor,
  ...methodsOf(['spring.interceptor'], {
    addPathPatterns: (call) => {
      const patterns = patternsIn(call)
      const paths = textsIn(call)
      const usual = patterns.findIndex((one) => one.asks && one.paths.length === 0)
      if (usual >= 0) patterns.splice(usual, 1)
      patterns.push({ paths, asks: paths.length > 0 })
      return call.self
    },
    excludePathPatterns: (call) => {
      patternsIn(call).unshift({ paths: textsIn(call), asks: false })
      return call.self
    },
    ...each('order pathMatcher', ({ self }: Call) => self),
  }),
}
