import { isRecord, type JsonObject } from '../../base/record'
import { localKeys } from '../../openapi/references/local-reference'
import { resolveReference } from '../../openapi/references/resolve-reference'
import { sizeOf } from './answer-size'
import { isReferenceTo, leastOf, type Part, partsWithin } from './within-room'

const mostNamed = 50

/**
 * All that a value refers to, each once: schemas that hold each other could not be written out. What it names itself has
 * more room than what only others lead to.
 */
export function referencesOf(value: unknown, document: JsonObject, room: number) {
  const references: JsonObject = {}
  const leftOut: string[] = []
  const known = new Set<string>()
  let left = room
  for (let near = referencesIn(value); near.size > 0; ) {
    const parts: Part[] = []
    const next = new Set<string>()
    let least = 0
    for (const reference of near) {
      known.add(reference)
      const resolution = resolveReference(reference, document)
      const target = 'issue' in resolution ? resolution.issue.message : resolution.target
      const part = { name: reference, value: target, keys: localKeys(document, reference) ?? [] }
      const isRoom = least + leastOf(part) <= left
      if (isRoom) least += leastOf(part)
      if (isRoom) parts.push(part)
      else leftOut.push(reference)
      for (const further of referencesIn(target)) next.add(further)
    }
    const written = partsWithin(parts, Math.max(least, (left * 2) / 3))
    left -= sizeOf(written)
    for (const { name, keys } of parts) {
      // A name that stands for itself would say nothing.
      if (isReferenceTo(keys, written[name])) leftOut.push(name)
      else references[name] = written[name]
    }
    near = new Set([...next].filter((reference) => !known.has(reference)))
  }
  return {
    ...(Object.keys(references).length > 0 && { references }),
    ...(leftOut.length > 0 && { leftOut: leftOut.slice(0, mostNamed) }),
  }
}

/** Those to examples are only named: they are long, and say what the schemas say. */
function referencesIn(value: unknown): Set<string> {
  const found = new Set<string>()
  const visit = (each: unknown) => {
    if (Array.isArray(each)) each.forEach(visit)
    if (!isRecord(each)) return
    if (typeof each.$ref === 'string') found.add(each.$ref)
    for (const [name, member] of Object.entries(each)) if (name !== 'examples') visit(member)
  }
  visit(value)
  return found
}
