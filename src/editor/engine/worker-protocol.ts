import { errorText } from '../../base/error-text'
import { isRecord, type JsonObject } from '../../base/record'
import { applyTextChange, type TextChange } from '../../base/text-change'
import { type Operation, operations } from './operations'

export interface EngineRequest {
  /** None yet while the pieces of a long text come. */
  operation?: Operation
  /** The operation's request; an object schema travels apart, once, and so does the text. */
  request?: unknown
  /** Makes the text of this request of the last one's. */
  textChange?: TextChange
  schemaId?: number
  newSchema?: JsonObject
  /** The worker may drop this schema. */
  forgetSchema?: number
}

export type EngineAnswer = { answer: unknown } | { error: string }

/**
 * Answers the editors' requests. Schemas keep their identity between requests, because everything that is worked
 * out from a schema is remembered with the object.
 */
export function createRequestHandler(): (request: EngineRequest) => EngineAnswer | undefined {
  const schemas = new Map<number, JsonObject>()
  let text = ''
  return ({ operation, request, textChange, schemaId, newSchema, forgetSchema }) => {
    try {
      if (textChange) text = applyTextChange(text, textChange)
      if (!operation) return undefined
      if (forgetSchema !== undefined) schemas.delete(forgetSchema)
      if (schemaId !== undefined && newSchema) schemas.set(schemaId, newSchema)
      const schema = schemaId === undefined ? undefined : schemas.get(schemaId)
      const run = operations[operation] as (request: unknown) => unknown
      const apart = { ...(textChange && { text }), ...(schema && { schema }) }
      return { answer: run(isRecord(request) ? { ...request, ...apart } : request) }
    } catch (error) {
      return { error: errorText(error) }
    }
  }
}
