/*
 * Flattens the paths of an OpenAPI document into one list of operations, path by path; without a
 * document or paths it is empty.
 */
import type { OpenApiDocument } from '../openapi/document'
import { listOperations } from '../openapi/path-item'

/** An operation that a message can be about. */
export interface ChatEndpoint {
  method: string
  path: string
  summary?: string
}

export const chatEndpoints = (document: OpenApiDocument | null): ChatEndpoint[] =>
  Object.entries(document?.paths ?? {}).flatMap(([path, item]) =>
    listOperations(item).map(([method, { summary }]) => ({ method, path, summary })),
  )
