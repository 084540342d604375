import { memberNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { pointerTo, valueAt } from '../../openapi/json-pointer'
import { typeSpecificKeywords, valueKeywords, without } from './change-schema-type'
import type { Patch } from './paths'
import { compositionKeywords } from './sub-schemas'

const homes = [['components', 'schemas'], ['$defs'], ['definitions']]

/** The references to all named schemas of a document. */
export function refTargets(document: unknown): string[] {
  return homes.flatMap((home) => {
    const schemas = valueAt(document, home)
    return isRecord(schemas) ? memberNames(schemas).map((name) => `#${pointerTo([...home, name])}`) : []
  })
}

export const targetName = (target: string): string => target.slice(target.lastIndexOf('/') + 1)

/**
 * Makes a schema another one. What tells of it besides stays, and so do fields that are added to the other one. All that
 * narrows it was said of what it was before, and could forbid what the other one allows.
 */
export function referencePatch({ properties }: JsonObject, target: string): Patch {
  const hasFields = isRecord(properties) && memberNames(properties).length > 0
  const narrowing = ['type', ...typeSpecificKeywords, ...valueKeywords, ...compositionKeywords]
  const isAdded = (keyword: string) => hasFields && ['properties', 'required'].includes(keyword)
  return { $ref: target, ...without(narrowing.filter((keyword) => !isAdded(keyword))) }
}
