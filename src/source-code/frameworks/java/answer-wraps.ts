import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'
import { goTogether, onceAround } from './modules'

// What a program wraps around all responses of its controllers. That isn't followed, so what is sent is unknown.

const packagesOf = once((): Set<string> => new Set())

/** `@EnableGlobalResponse class Shop`: a package puts its own thing around each answer. */
export function noteWraps(tracer: Tracing, type: TypeCode, module: Module): void {
  if (type.marks.some(({ name }) => /^Enable\w*Response$/.test(name))) packagesOf(tracer).add(module.path)
}

/** `beforeBodyWrite(Object body, …) { return Result.ok(body) }`, unless it gives back what it is handed. */
function changes(source: string): boolean {
  const [, own = ''] = source.split(/\bbeforeBodyWrite\s*\(/, 2)
  const body = /^\s*(?:final\s+|@\w+\s+)*[\w<>?]+\s+(\w+)/.exec(own)?.[1]
  return [...own.matchAll(/\breturn\s+([^;]+);/g)].some(([, given]) => given !== body)
}

export const areWrapped = onceAround((tracer, file): boolean => {
  const { program } = tracer
  const advices = [...program.building('java', 'ResponseBodyAdvice')].filter(({ path }) =>
    changes(program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
  )
  return [...packagesOf(tracer), ...advices.map(({ path }) => path)].some(
    (path) => !/(?:^|\/)tests?\//i.test(path) && goTogether(program, path, file),
  )
})
