import { errorText } from '../../base/error-text'
import type { JsonObject } from '../../base/record'
import { type Operation, operations } from './operations'

export interface EngineRequest {
  operation: Operation
  /** The operation's request; an object schema travels apart, once. */
  request: unknown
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
export function createRequestHandler(): (request: EngineRequest) => EngineAnswer {
  const schemas = new Map<number, JsonObject>()
  return ({ operation, request, schemaId, newSchema, forgetSchema }) => {
    try {
      if (forgetSchema !== undefined) schemas.delete(forgetSchema)
      if (schemaId !== undefined && newSchema) schemas.set(schemaId, newSchema)
      const schema = schemaId === undefined ? undefined : schemas.get(schemaId)
      const run = operations[operation] as (request: unknown) => unknown
      return { answer: run(schema ? { ...(request as object), schema } : request) }
    } catch (error) {
      return { error: errorText(error) }
    }
  }
}
