import { isRecord } from '../../../base/record'
import { componentName } from './flatten-schema'

/** An edited document keeps the objects that did not change, so most are read only once. */
const references = new WeakMap<object, readonly string[]>()

/** The component schemas that a part of a document names itself. */
export function referencedComponents(part: unknown): readonly string[] {
  if (!isRecord(part)) return []
  const known = references.get(part)
  if (known) return known
  const found = new Set<string>()
  const walk = (value: unknown) => {
    if (Array.isArray(value)) return value.forEach(walk)
    if (!isRecord(value)) return
    const name = componentName(value)
    if (name === undefined) Object.values(value).forEach(walk)
    else found.add(name)
  }
  walk(part)
  references.set(part, [...found])
  return [...found]
}
