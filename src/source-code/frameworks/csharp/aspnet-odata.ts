import type { FunctionCode, TypeCode } from '../../code'
import type { Call, Knowledge, Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { type Module, pathIn } from '../../program/values'
import { joinPaths } from '../routes'

// OData gives the methods of a controller their addresses by their names: `Get(int key)` of `ProductsController` answers
// `/odata/Products({key})`.

/** Whether a controller builds on one of OData's. */
export function isOfOData(tracer: Tracing, { bases }: TypeCode, module: Module, depth = 0): boolean {
  return bases.some((type) => {
    const of = tracer.meanings.of({ type, module })
    if (of.is === 'foreign') return of.name === 'ODataController'
    return of.is === 'defined' && depth < 10 && isOfOData(tracer, of.code, of.module, depth + 1)
  })
}

const verb = /^(Get|Post|Put|Patch|Delete)(?:Async|$)/

/** What a method answers that says nothing of it itself. */
export function odataRoute(
  tracer: Tracing,
  controller: string,
  { name, parameters }: FunctionCode,
): { verb: string; path: string } | undefined {
  const method = verb.exec(name)?.[1]
  const start = beginning.in(tracer)
  if (!method || start === undefined) return undefined
  const key = parameters.some((one) => one.name === 'key') ? '({key})' : ''
  return {
    verb: method.toUpperCase(),
    path: `/${joinPaths(start, `${controller}${key}`).replace(/^\/+/, '')}`,
  }
}

const beginning = new Noted<string>()
const start = ({ tracer, args, self }: Call) => {
  beginning.set(tracer, args[0]?.is === 'text' ? pathIn(args[0]) : '')
  return self
}

export const odata: Knowledge['calls'] = {
  // `services.AddControllers().AddOData(options => options.AddRouteComponents("odata", model))`
  'any.AddOData': ({ tracer, args, module, self }) => {
    const [change] = args
    if (change) tracer.call(change, [{ is: 'outside', path: 'ODataOptions' }], module)
    return self
  },
  'ODataOptions.AddRouteComponents': start,
  'any.AddRouteComponents': start,
}
