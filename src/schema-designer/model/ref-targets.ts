import { memberNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { pointerTo, valueAt } from '../../openapi/json-pointer'
import type { Patch } from './paths'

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
 * Makes a schema another one. What it says besides stays, and counts again when the reference goes. Only what a new
 * schema begins with gives way: nothing is both a text and the object that it refers to.
 */
export function referencePatch({ properties }: JsonObject, target: string): Patch {
  const hasFields = isRecord(properties) && memberNames(properties).length > 0
  return { $ref: target, type: undefined, ...(!hasFields && { properties: undefined }) }
}
