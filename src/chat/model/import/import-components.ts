import { canonicalJson } from '../../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { uniqueName } from '../../../base/unique-name'
import { fragmentTo } from '../../../openapi/json-pointer'
import { allowsReference } from '../../../openapi/references/context'
import { mapObjects } from '../../../openapi/upgrade/map-objects'
import type { PatchOp } from '../cards'

const sectionOf = (document: JsonObject, section: string): JsonObject =>
  recordOf(recordOf(document.components)[section])
const referenceTo = (name: string): string => `#${fragmentTo(['components', 'schemas', name])}`

/** Gives a schema another name where the open document has a different one of that name: operations must find theirs. */
export function withFreeNames(document: JsonObject, open: JsonObject): JsonObject {
  const schemas = sectionOf(document, 'schemas')
  const existing = sectionOf(open, 'schemas')
  const names = new Map<string, string>()
  for (const [name, schema] of Object.entries(schemas)) {
    if (!Object.hasOwn(existing, name) || canonicalJson(existing[name]) === canonicalJson(schema)) continue
    const isTaken = (other: string) => Object.hasOwn(existing, other) || Object.hasOwn(schemas, other)
    names.set(name, uniqueName(name, isTaken, ''))
  }
  if (names.size === 0) return document
  const targets = new Map([...names].map(([name, free]) => [referenceTo(name), referenceTo(free)]))
  const moved = mapObjects(document, (node, context) => {
    const target = allowsReference(context) && targets.get(String(node.$ref))
    return target ? { ...node, $ref: target } : node
  })
  const renamed = Object.entries(sectionOf(moved, 'schemas')).map(([name, schema]) => [
    names.get(name) ?? name,
    schema,
  ])
  return { ...moved, components: { ...recordOf(moved.components), schemas: Object.fromEntries(renamed) } }
}

/** The schemas that the open document lacks, and what the new operations need to sign in. */
export function missingComponents(open: JsonObject, incoming: JsonObject, ops: readonly PatchOp[]) {
  const existing = sectionOf(open, 'schemas')
  const all = Object.entries(sectionOf(incoming, 'schemas'))
  const schemas = all.filter(([name]) => !Object.hasOwn(existing, name))
  const needed = new Set(ops.flatMap(({ value }) => schemesIn(value)))
  const schemes = Object.entries(sectionOf(incoming, 'securitySchemes')).filter(
    ([name]) => needed.has(name) && !Object.hasOwn(sectionOf(open, 'securitySchemes'), name),
  )
  const sections = { schemas, securitySchemes: schemes }
  return {
    ops: componentOps(recordOf(open), sections),
    schemas: schemas.map(([name]) => name),
    skipped: all.length - schemas.length,
  }
}

/** The names in the security requirements below a value. */
const schemesIn = (value: unknown): string[] =>
  typeof value !== 'object' || value === null
    ? []
    : Object.entries(value).flatMap(([key, member]) =>
        key === 'security' && Array.isArray(member)
          ? listOf(member).flatMap((requirement) => Object.keys(recordOf(requirement)))
          : schemesIn(member),
      )

/** One operation for each holder that is missing, else one for each component. */
function componentOps(open: JsonObject, sections: Record<string, [string, unknown][]>): PatchOp[] {
  const filled = Object.entries(sections).filter(([, members]) => members.length > 0)
  if (filled.length === 0) return []
  const whole = Object.fromEntries(filled.map(([section, members]) => [section, Object.fromEntries(members)]))
  if (!isRecord(open.components)) return [{ op: 'add', path: ['components'], value: whole }]
  const { components } = open
  return filled.flatMap(([section, members]): PatchOp[] =>
    isRecord(components[section])
      ? members.map(([name, value]) => ({ op: 'add', path: ['components', section, name], value }))
      : [{ op: 'add', path: ['components', section], value: whole[section] }],
  )
}
