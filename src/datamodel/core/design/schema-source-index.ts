import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { pointerTo, valueAt } from '../../../openapi/json-pointer'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { operationKeys, operationsOf } from '../../../openapi/reading/operations'

/** Where a schema stands, and what it has: helps a model to find its way in a document. */
export interface SchemaSourceEntry {
  /** "METHOD /path", or "shared" for a component. */
  operation: string
  location: string
  /** "parameter:query" and the like, "request", "response" or "component". */
  kind: string
  fields: string[]
  ref?: string
}

/** The schemas of all operations, in the order of the document, then those of the components. */
export function buildSchemaSourceIndex(document: unknown): SchemaSourceEntry[] {
  const entries: SchemaSourceEntry[] = []
  const add = (operation: string, kind: string, keys: string[], schema: unknown) => {
    if (!isRecord(schema)) return
    const { properties, $ref } = schema
    const fields = Object.keys(recordOf(properties))
    const ref = typeof $ref === 'string' && { ref: $ref }
    entries.push({ operation, location: pointerTo(keys), kind, fields, ...ref })
  }

  for (const placed of operationsOf(document)) {
    const { method, path, operation, itemKeys } = placed
    const label = formatOperationRef(method, path)
    const ownKeys = operationKeys(document, placed)
    const addContent = (kind: string, keys: string[], holder: JsonObject) => {
      for (const [type, media] of Object.entries(recordOf(holder.content))) {
        const described = recordOf(media)
        // A stream says what one of its items is.
        const key = described.schema === undefined ? 'itemSchema' : 'schema'
        add(label, kind, [...keys, 'content', type, key], described[key])
      }
    }
    const holders: [string[], unknown][] = [
      [itemKeys, valueAt(document, itemKeys)],
      [ownKeys, operation],
    ]
    for (const [keys, holder] of holders) {
      for (const [index, parameter] of listOf(recordOf(holder).parameters).entries()) {
        if (!isRecord(parameter)) continue
        const kind = `parameter:${parameter.in ?? 'reference'}`
        const place = [...keys, 'parameters', String(index)]
        add(label, kind, parameter.schema ? [...place, 'schema'] : place, parameter.schema ?? parameter)
        addContent(kind, place, parameter)
      }
    }
    const body = recordOf(operation.requestBody)
    if (body.$ref) add(label, 'request', [...ownKeys, 'requestBody'], body)
    addContent('request', [...ownKeys, 'requestBody'], body)
    for (const [status, given] of Object.entries(recordOf(operation.responses))) {
      const response = recordOf(given)
      const place = [...ownKeys, 'responses', status]
      if (response.$ref) add(label, 'response', place, response)
      addContent('response', place, response)
    }
  }
  const schemas = recordOf(recordOf(recordOf(document).components).schemas)
  for (const [name, schema] of Object.entries(schemas)) {
    add('shared', 'component', ['components', 'schemas', name], schema)
  }
  return entries
}
