/*
 * Reads the operations of a document into flat records, and turns such a record into a tree node
 * once its place is known. Collecting is a generator that pauses before each operation, so a large
 * document need not be read in one go. Grouping puts the same record under several tags without
 * copying it; the nodes made from it get different ids, because the tag is part of the id.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { Steps } from '../../base/steps'
import { valueAt } from '../json-pointer'
import { operationKeyPath } from '../path-item'
import { operationsOf } from '../reading/operations'
import type { NavigationNode, NavigationSource } from './node'
import { encodePointer, isHidden, readOrder, readRecords, readText, readTexts } from './read-members'

export interface OperationRecord {
  id: string
  name: string
  tags: string[]
  order?: number
  /**
   * The object from the document itself, from which the documentation tree reads description and
   * details.
   */
  operation: JsonObject
  metadata: {
    method: string
    path: string
    operationId?: string
    deprecated: boolean
    summary?: string
    pointer: string
    /** The names of its examples, for a search. */
    fields?: string
  }
}

/** The operations of `paths` or `webhooks` in the order of the document. */
export function* collectOperations(
  document: JsonObject,
  section: 'paths' | 'webhooks',
  showInternal: boolean,
): Steps<OperationRecord[]> {
  const found: OperationRecord[] = []
  const taken = new Set<string | undefined>()
  for (const { path, method, operation, itemKeys } of operationsOf(document, section)) {
    yield
    // Skipped before its operationId is noted, so a hidden operation never takes an id away from a
    // visible one.
    if (!showInternal && isHidden(operation)) continue
    const summary = readText(operation.summary)
    const operationId = readText(operation.operationId)
    // A copied operation has the id of its model until somebody changes it.
    const ownId = taken.has(operationId) ? undefined : operationId
    taken.add(operationId)
    const examples = exampleNames(operation)
    // The name prefers the summary, then the operationId, even a repeated one, then for example
    // "GET /pets". The Set removes repeated tags, without which grouping would list the operation
    // twice in one folder.
    found.push({
      id: ownId ?? `${method}:${path}`,
      name: summary ?? operationId ?? `${method.toUpperCase()} ${path}`,
      tags: [...new Set(readTexts(operation.tags))],
      order: readOrder(operation),
      operation,
      metadata: {
        method,
        path,
        operationId,
        deprecated: operation.deprecated === true,
        summary,
        pointer: encodePointer(section, path, ...operationKeyPath(method, valueAt(document, itemKeys))),
        ...(examples && { fields: examples }),
      },
    })
  }
  return found
}

/**
 * Takes the examples of the request body's media types first, then those of the parameters, one
 * name a line. An example without a summary goes by its key; with no examples the text is empty
 * and the record gets no fields.
 */
function exampleNames({ requestBody, parameters }: JsonObject): string {
  const media = readRecords(recordOf(requestBody).content).map(([, mediaType]) => mediaType)
  return [...media, ...listOf(parameters).filter(isRecord)]
    .flatMap(({ examples }) => readRecords(examples).map(([key, { summary }]) => readText(summary) ?? key))
    .join('\n')
}

/** Each operation under every one of its tags, tags in order of first use. */
export function groupByTag(operations: OperationRecord[]): Map<string, OperationRecord[]> {
  const groups = new Map<string, OperationRecord[]>()
  for (const operation of operations) {
    for (const tag of operation.tags) {
      const group = groups.get(tag)
      if (group) group.push(operation)
      else groups.set(tag, [operation])
    }
  }
  return groups
}

/**
 * An operation "post:/pets" with the tags pets and shop becomes "op:pets:post:/pets" and
 * "op:shop:post:/pets".
 */
export const operationNode = (
  record: OperationRecord,
  tag: string,
  source: NavigationSource,
): NavigationNode => ({
  id: `op:${tag}:${record.id}`,
  name: record.name,
  order: record.order,
  metadata: { ...record.metadata, source, kind: 'operation' },
})
