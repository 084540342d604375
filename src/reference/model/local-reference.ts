import { isRecord, type JsonObject } from '../../base/record'
import { resolveReference } from '../../openapi/references/resolve-reference'

export const isReference = (value: unknown): value is JsonObject & { $ref: string } =>
  isRecord(value) && typeof value.$ref === 'string' && value.$ref !== ''

/** What stands at the end of the value's references, undefined when they lead nowhere; any other value as it is. */
export function followLocalRef(document: unknown, value: unknown): unknown {
  if (!isReference(value)) return value
  const resolution = resolveReference(value.$ref, document)
  return 'issue' in resolution ? undefined : resolution.target
}
