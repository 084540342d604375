import { isGenerated, namesInBraces } from '../../../base/names-in-braces'
import { isRecord } from '../../../base/record'

/**
 * The names that the texts inside a value ask for, each once, in order. Those of members are no texts, and what makes up
 * its value asks for none.
 */
export function collectPlaceholders(value: unknown): string[] {
  const names = new Set<string>()
  const visit = (inner: unknown): void => {
    if (typeof inner === 'string') for (const name of namesInBraces(inner)) names.add(name)
    else if (Array.isArray(inner)) inner.forEach(visit)
    else if (isRecord(inner)) Object.values(inner).forEach(visit)
  }
  visit(value)
  return [...names].filter((name) => !isGenerated(name))
}
