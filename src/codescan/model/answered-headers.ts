/*
 * Merges proposed response headers into the responses of an operation, by status. Statuses not yet
 * there are added first, then each response gets its headers from the matching object schema.
 * Responses that are references, or without proposed properties, pass through unchanged.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { isReference } from '../../openapi/references/resolve-reference'
import { untoldResponse } from './gaps'
import { isSame } from './merge-values'
import { isNothing, type ProposedSchemas } from './proposed-schema'
import type { ScanResponse } from './records'

/** @param said by the status, an object schema with a property for each header */
export function withHeaders(
  responses: readonly ScanResponse[],
  said: JsonObject,
  schemas: ProposedSchemas,
): ScanResponse[] {
  const isThere = (status: string) => responses.some(({ statusCode }) => statusCode === status)
  // `404` and `4XX` can be added, `default` can't.
  const added = Object.keys(said).filter((status) => /^[1-5](?:\d\d|XX)$/.test(status) && !isThere(status))
  // The placeholder for an unknown response goes once a real status is added.
  const known = responses.filter((one) => added.length === 0 || !isSame(one, untoldResponse))
  return [...known, ...added.map((statusCode) => ({ statusCode, description: 'Response' }))].map(
    (response) => {
      const { properties, required } = recordOf(said[response.statusCode])
      if (!isRecord(properties) || isReference(response)) return response
      const { headers: before, ...rest } = response as ScanResponse
      const headers = new Map(Object.entries(recordOf(before)))
      for (const [name, schema] of Object.entries(properties)) {
        // Header names ignore case: a proposed `X-Total` finds a known `x-total` and replaces its
        // spelling.
        const own = [...headers.keys()].find((one) => one.toLowerCase() === name.toLowerCase()) ?? name
        const { description, ...value } = recordOf(schema)
        const header = recordOf(headers.get(own))
        // Deleted before the check below, so a header proposed as nothing disappears.
        headers.delete(own)
        // OpenAPI says the type of a body elsewhere.
        if (isNothing(schema) || /^content-type$/i.test(name)) continue
        headers.set(name, {
          ...header,
          ...(typeof description === 'string' && { description }),
          ...(Array.isArray(required) && { required: listOf(required).includes(name) }),
          schema: schemas.inferred(header.schema, value),
        })
      }
      // Without any header left, the member is omitted altogether.
      return { ...rest, ...(headers.size > 0 && { headers: Object.fromEntries(headers) }) }
    },
  )
}
