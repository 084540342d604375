import { isRecord, isText, type JsonObject, listOf, recordOf } from '../../../base/record'
import { type Operation, ownMember, setMember } from '../../../openapi/document'
import type { EndpointLocation } from '../../../openapi/move-operation'
import {
  getOperation,
  isStandardMethod,
  listOperationMethods,
  operationKeyPath,
} from '../../../openapi/path-item'
import { operationsOf, withChangedOperation } from '../../../openapi/reading/operations'
import type { PatchOp } from '../cards'
import { alignPaths } from './align-paths'
import { missingComponents, withFreeNames } from './import-components'

/** What another document adds to one that is open. Nothing that stands there is changed. */
export interface ImportPlan {
  ops: PatchOp[]
  addedOperations: EndpointLocation[]
  addedSchemas: string[]
  /** How many operations and schemas are there already. */
  skipped: number
  /** Where the requests of the other document went. */
  servers: string[]
  summary: string
}

/** @param source where the other document comes from, in a word */
export function planImport(open: unknown, given: unknown, source: string): ImportPlan {
  const current = recordOf(open)
  const incoming = withFreeNames(alignPaths(current, withOwnSecurity(recordOf(given))), current)
  const paths = planPaths(current, incoming)
  const { addedOperations } = paths
  const needsNewVersion = addedOperations.some(
    ({ method }) => method === 'query' || !isStandardMethod(method),
  )
  const version: PatchOp[] =
    needsNewVersion && current.openapi !== '3.2.0' ? [{ op: 'add', path: ['openapi'], value: '3.2.0' }] : []
  const components = missingComponents(current, incoming, paths.ops)
  return {
    ops: [...version, ...paths.ops, ...components.ops],
    addedOperations,
    addedSchemas: components.schemas,
    skipped: paths.skipped + components.skipped,
    servers: listOf(incoming.servers).flatMap((server) =>
      isRecord(server) && isText(server.url) ? [server.url] : [],
    ),
    summary: summaryOf(addedOperations.length, components.schemas.length, source),
  }
}

/** Operations that leave their document take along how it signs in. */
const withOwnSecurity = (document: JsonObject): JsonObject =>
  operationsOf(document)
    .filter(({ operation }) => document.security && !operation.security)
    .reduce(
      (changed: JsonObject, place) =>
        withChangedOperation(changed, place, {
          ...place.operation,
          security: document.security,
        } as Operation),
      document,
    )

function planPaths(current: JsonObject, incoming: JsonObject) {
  const ops: PatchOp[] = []
  const addedOperations: EndpointLocation[] = []
  let skipped = 0
  const newPaths: JsonObject = {}
  for (const [path, item] of Object.entries(recordOf(incoming.paths))) {
    if (!isRecord(item)) continue
    const existing = ownMember(current.paths, path)
    for (const method of listOperationMethods(item)) {
      if (isRecord(existing) && getOperation(existing, method) !== undefined) skipped++
      else {
        addedOperations.push({ method, path })
        const keys = ['paths', path, ...operationKeyPath(method, existing)]
        if (isRecord(existing)) ops.push({ op: 'add', path: keys, value: getOperation(item, method) })
      }
    }
    if (!isRecord(current.paths)) setMember(newPaths, path, item)
    else if (!isRecord(existing)) ops.push({ op: 'add', path: ['paths', path], value: item })
  }
  if (Object.keys(newPaths).length > 0) ops.push({ op: 'add', path: ['paths'], value: newPaths })
  return { ops, addedOperations, skipped }
}

function summaryOf(operations: number, schemas: number, source: string): string {
  const counted = (count: number, word: string) =>
    count > 0 ? [`${count} ${word}${count === 1 ? '' : 's'}`] : []
  const parts = [...counted(operations, 'operation'), ...counted(schemas, 'schema')]
  return parts.length > 0 ? `Import ${parts.join(' and ')} from ${source}` : 'No new operations to import'
}
