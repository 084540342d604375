import type { FunctionCode, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'
import { isTestFile } from '../../test-files'
import { sameMethod } from '../marks'
import { foreignBase } from './aspnet-marks'
import { hasModules } from './aspnet-programs'

// `[Authorize]` above a service of an application holds for whoever calls it: a controller is given something that looks
// for that before it calls the service.

const isService = /^(?:\w*App(?:lication)?Service|DomainService|I(?:Transient|Scoped|Singleton)Dependency)$/

interface Guarded {
  /** As an interface has them: what a service calls of itself isn't looked at. */
  methods: ReadonlySet<FunctionCode>
  called: RegExp | undefined
}

const guardedIn = once((tracer: Tracing): Guarded => {
  const { program } = tracer
  const methods = new Set<FunctionCode>()
  for (const path of hasModules(tracer) ? program.paths : []) {
    const isMeant = path.endsWith('.cs') && !isTestFile(path)
    if (!isMeant || !program.excerpt(path, 1, Number.POSITIVE_INFINITY).includes('[Authorize')) continue
    const module = program.module(path)
    for (const type of module?.types.values() ?? []) {
      if (!foreignBase(tracer, type, isService)) continue
      const asks = ({ marks }: Pick<TypeCode, 'marks'>) => marks.some(({ name }) => name === 'Authorize')
      const isOpen = ({ marks }: FunctionCode) => marks.some(({ name }) => name === 'AllowAnonymous')
      const guarded = type.code.methods.filter((one) => !isOpen(one) && (asks(one) || asks(type.code)))
      const promised = promisedBy(tracer, type.code, module!)
      for (const one of guarded) {
        const method = sameMethod(promised, one)
        if (method) methods.add(method)
      }
    }
  }
  const names = [...new Set([...methods].map(({ name }) => name))]
  return { methods, called: names.length > 0 ? new RegExp(`\\.(?:${names.join('|')})\\(`) : undefined }
})

function promisedBy(tracer: Tracing, { bases }: TypeCode, module: Module, depth = 0): FunctionCode[] {
  return bases.flatMap((type) => {
    const of = tracer.meanings.of({ type, module })
    if (of.is !== 'defined' || depth > 5) return []
    const own = of.code.sort === 'interface' ? of.code.methods : []
    return [...own, ...promisedBy(tracer, of.code, of.module, depth + 1)]
  })
}

/** Whether somebody has to have signed in for a method of a service, as its interface names it. */
export const isGuarded = (tracer: Tracing, code: FunctionCode): boolean => guardedIn(tracer).methods.has(code)

/** Whether code may call one of these. */
export const mayBeGuarded = (tracer: Tracing, source: string): boolean =>
  guardedIn(tracer).called?.test(source) === true
