import type { Native } from '../../program/natives'
import { isTrue, oneOf, plainTextOf, texts, unknown } from '../../program/values'
import { methodOf } from '../marks'
import type { Reading } from '../routes'
import { OfProgram } from './aspnet-programs'

// `options.OperationFilter<TenantHeader>()`: what middleware reads of all requests, as the program's own description tells.

/** Each header, and whether a request needs it. */
const described = new OfProgram((): Map<string, boolean> => new Map())

export const describedHeaders: Record<string, Native> = {
  'any.OperationFilter': ({ tracer, types: [type], module, self }) => {
    const meaning = type && tracer.meanings.of(type)
    const { code, module: own } = meaning?.is === 'defined' ? meaning : {}
    const apply = code?.methods.find(({ name }) => name === 'Apply')
    if (apply) tracer.call(methodOf(apply, code!, own!), [unknown, unknown], module)
    return self
  },
  // Under a condition it is there for some operations only.
  OpenApiParameter: ({ tracer, named }) => {
    const place = oneOf(named.get('In'))
    const name = plainTextOf(named.get('Name'))
    const isOfAll = tracer.isCertain && place.is === 'outside' && place.path.endsWith('.Header')
    if (name && isOfAll) described.now(tracer).set(name, isTrue(named.get('Required')))
    return undefined
  },
}

export function noteDescribedHeaders({ contract, tracer, route }: Reading): void {
  for (const [name, isNeeded] of described.near(tracer, route.module)[0] ?? []) {
    const header = contract.header.get(name)
    header.schema = texts
    header.required = isNeeded
  }
}
