/*
 * Lists what was added, removed or altered between two documents. Operations and schemas are both
 * reduced to pairs of key and value, so that one comparison serves both; operations come first in
 * the result.
 */
import { recordOf } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { ownMember } from '../../openapi/document'
import { formatOperationRef } from '../../openapi/operation-ref'
import { listOperations } from '../../openapi/path-item'

export interface ChangedEntry {
  /** "GET /pets" or "#/components/schemas/Pet" */
  key: string
  /**
   * Undefined where the key is only in the later document, as after is for one that has gone.
   */
  before?: unknown
  after?: unknown
}

/** The operations and schemas in which two documents differ. */
export function changedEntries(before: OpenApiDocument, after: OpenApiDocument): ChangedEntry[] {
  const schemasOf = ({ components }: OpenApiDocument) =>
    Object.entries(recordOf(components?.schemas)).map(
      ([name, schema]) => [`#/components/schemas/${name}`, schema] as const,
    )
  return [
    ...differences(operationsOf(before), operationsOf(after)),
    ...differences(schemasOf(before), schemasOf(after)),
  ]
}

const operationsOf = ({ paths }: OpenApiDocument) =>
  Object.keys(paths ?? {}).flatMap((path) =>
    listOperations(ownMember(paths, path)).map(
      ([method, operation]) => [formatOperationRef(method, path), operation] as const,
    ),
  )

type Entries = readonly (readonly [key: string, value: unknown])[]

function differences(before: Entries, after: Entries): ChangedEntry[] {
  const old = new Map(before)
  const now = new Map(after)
  // Keys of the old document come first, then new ones. The comparison is of JSON text, so members
  // in another order count as a difference.
  return [...new Set([...old.keys(), ...now.keys()])]
    .map((key) => ({ key, before: old.get(key), after: now.get(key) }))
    .filter((entry) => JSON.stringify(entry.before) !== JSON.stringify(entry.after))
}
