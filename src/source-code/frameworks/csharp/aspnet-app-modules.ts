/*
 * Traces how a modular program starts. A call of `AddApplication` hands its type argument to
 * `start`, which gathers that module with those it depends on, makes each one, and then runs the
 * setup steps over them.
 */
import type { TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Call, Knowledge, Tracing } from '../../program/natives'
import { type Located, type Module, outside } from '../../program/values'
import { looking } from './aspnet-schemes'

// `builder.AddApplicationAsync<ShopModule>()`: a program may be put together of modules, which name those they need.

/** What gives nothing back says so. */
export function noteNothing({ replies }: Contract): void {
  for (const reply of replies) if (reply.status === '200' && !reply.mediaType) reply.status = '204'
}

/**
 * Each name is followed directly by its `Async` twin, so a module may write a step either way.
 */
const steps = [
  'PreConfigureServices',
  'ConfigureServices',
  'PostConfigureServices',
  'OnPreApplicationInitialization',
  'OnApplicationInitialization',
  'OnPostApplicationInitialization',
].flatMap((name) => [name, `${name}Async`])

/** A module behind those that `[DependsOn(typeof(ShopDomainModule))]` names. */
function collect(tracer: Tracing, code: TypeCode, module: Module, all: Map<TypeCode, Located<'type'>>): void {
  if (all.has(code)) return
  const own: Located<'type'> = { is: 'type', code, module, statics: new Map() }
  // It stands here already where two need each other.
  all.set(code, own)
  for (const { value } of code.marks.filter(({ name }) => name === 'DependsOn').flatMap(({ args }) => args)) {
    const needed = value.is === 'type' && tracer.meanings.of({ type: value.type, module })
    if (needed && needed.is === 'defined') collect(tracer, needed.code, needed.module, all)
  }
  // A map keeps the place of a key that is set again, so the module is taken out first to land
  // behind those it needs: a shop that needs a domain gives domain, shop.
  all.delete(code)
  all.set(code, own)
}

function start({ tracer, types: [type], module }: Call): void {
  const first = type && tracer.meanings.of(type)
  if (first?.is !== 'defined') return
  const all = new Map<TypeCode, Located<'type'>>()
  collect(tracer, first.code, first.module, all)
  const made = [...all.values()].map((one) => tracer.call(one, [], module))
  // The steps are the outer loop: one step runs on all modules before the next begins, so what any
  // module configures is there before the first initialization.
  for (const step of steps)
    for (const one of made) {
      const method = tracer.member(one, step, module)
      if (method.is === 'function') tracer.call(method, [], module)
    }
}

export const appModules: Knowledge['calls'] = {
  ...looking('AddApplication AddApplicationAsync', start),
  'any.GetApplicationBuilder': () => outside('IApplicationBuilder'),
}
