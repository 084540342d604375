/*
 * Finds out which operations of an OpenAPI document depend on which component schema. For each
 * operation the schemas of its bodies and parameters give the first components, and the references
 * inside those are followed until no new one turns up. The result is an index from component to
 * operations, built once, which operationsOf then only looks up.
 */
import { isRecord, type JsonObject } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { endpointsOf } from '../../../openapi/reading/operations'
import { namedSchemas } from '../entities/flatten-schema'
import { referencedComponents } from '../entities/referenced-components'

export interface SchemaUsage {
  operationCount: number
  /** The operations, as "GET /pets", that use a component schema, also by way of others. */
  operationsOf(component: string): Iterable<string>
}

export function schemaUsage(doc: unknown): SchemaUsage {
  const components = namedSchemas(doc)
  const users = new Map<string, Set<string>>()
  const operations = endpointsOf(doc)
  for (const { path, method, operation } of operations) {
    const ref = formatOperationRef(method, path)
    // Grows while it is walked.
    const used = new Set(schemasOf(operation).flatMap(referencedComponents))
    // A Set also visits what is added during the loop and ignores what it already holds, so
    // schemas that refer to each other in a circle still come to an end. If GET /pets uses Pet and
    // Pet refers to Owner, both list GET /pets.
    for (const component of used) {
      const known = users.get(component) ?? new Set()
      users.set(component, known.add(ref))
      for (const next of referencedComponents(ownMember(components, component))) used.add(next)
    }
  }
  // A component that no operation uses gives an empty list, not undefined.
  return { operationCount: operations.length, operationsOf: (component) => users.get(component) ?? [] }
}

function schemasOf({ requestBody, responses, parameters }: JsonObject): unknown[] {
  const bodies = [requestBody, ...members(responses)]
  const mediaTypes = bodies.flatMap((body) => members(ownMember(body, 'content')))
  return [...mediaTypes, ...(Array.isArray(parameters) ? parameters : [])].map((holder) =>
    ownMember(holder, 'schema'),
  )
}

const members = (value: unknown): unknown[] => (isRecord(value) ? Object.values(value) : [])
