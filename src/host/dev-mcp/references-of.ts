import { isRecord, type JsonObject } from '../../base/record'
import { resolveReference } from '../../openapi/references/resolve-reference'

/** An agent reads every character that it gets. */
const longestText = 30_000

/**
 * Everything that a value refers to, each once: schemas that hold each other could not be written out. What would be
 * too much is only named.
 */
export function referencesOf(value: unknown, document: JsonObject) {
  const references: JsonObject = {}
  const leftOut: string[] = []
  let length = 0
  const waiting = referencesIn(value)
  for (const reference of waiting) {
    const resolution = resolveReference(reference, document)
    if ('issue' in resolution) {
      references[reference] = resolution.issue.message
      continue
    }
    length += JSON.stringify(resolution.target).length
    if (length > longestText && Object.keys(references).length > 0) {
      leftOut.push(reference)
      continue
    }
    references[reference] = resolution.target
    // A set hands out what joins it meanwhile, too.
    for (const next of referencesIn(resolution.target)) waiting.add(next)
  }
  return {
    ...(Object.keys(references).length > 0 && { references }),
    ...(leftOut.length > 0 && { leftOut }),
  }
}

function referencesIn(value: unknown): Set<string> {
  const found = new Set<string>()
  const visit = (each: unknown) => {
    if (Array.isArray(each)) each.forEach(visit)
    if (!isRecord(each)) return
    if (typeof each.$ref === 'string') found.add(each.$ref)
    Object.values(each).forEach(visit)
  }
  visit(value)
  return found
}
