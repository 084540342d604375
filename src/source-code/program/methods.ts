import { groupBy } from '../../openapi/import/group-by'
import type { FunctionCode, TypeCode } from '../code'

const known = new WeakMap<readonly FunctionCode[], ReadonlyMap<string, readonly FunctionCode[]>>()

/** The methods of that name that stand in a type: services have a hundred, and are asked for them again and again. */
export function methodsNamed({ methods }: TypeCode, name: string): readonly FunctionCode[] {
  const all = known.get(methods) ?? groupBy(methods, (one) => one.name)
  known.set(methods, all)
  return all.get(name) ?? none
}
const none: readonly FunctionCode[] = []
