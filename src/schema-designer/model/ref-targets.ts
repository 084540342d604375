import { memberNames } from '../../base/members'
import { isRecord } from '../../base/record'
import { pointerTo, valueAt } from '../../openapi/json-pointer'

const homes = [['components', 'schemas'], ['$defs'], ['definitions']]

/** The references to all named schemas of a document. */
export function refTargets(document: unknown): string[] {
  return homes.flatMap((home) => {
    const schemas = valueAt(document, home)
    return isRecord(schemas) ? memberNames(schemas).map((name) => `#${pointerTo([...home, name])}`) : []
  })
}
