import { isRecord, type JsonObject } from '../../base/record'
import { localTarget } from '../../openapi/references/local-reference'

export const isReference = (value: unknown): value is JsonObject & { $ref: string } =>
  isRecord(value) && typeof value.$ref === 'string' && value.$ref !== ''

/** The target of a reference, one step far; any other value as it is. */
export const followLocalRef = (document: unknown, value: unknown): unknown =>
  isReference(value) ? localTarget(document, value.$ref) : value
