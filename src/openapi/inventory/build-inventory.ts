import { clippedValue } from '../../base/clipped'
import { isRecord, isText, type JsonObject, listOf, recordOf } from '../../base/record'
import { atOnce, mapInSteps, type Steps } from '../../base/steps'
import { formatOperationRef } from '../operation-ref'
import { operationsOf, type PlacedOperation } from '../reading/operations'
import type { ApiInventory, InventoryEndpoint } from './api-inventory'
import { detectOperationProtocol } from './declared-protocol'
import { writeDigest } from './digest'

const sorted = (texts: Iterable<string>): string[] => [...new Set(texts)].sort()

/** Each question and each tool asks for it, mostly about a document that has not changed. */
const known = new WeakMap<object, ApiInventory>()

export const buildApiInventory = (document: unknown): ApiInventory | undefined =>
  atOnce(apiInventory(document))

/** The same for who can wait: a large document takes its time. */
export function* apiInventory(document: unknown): Steps<ApiInventory | undefined> {
  if (!isRecord(document) || !isRecord(document.paths)) return undefined
  const inventory = known.get(document) ?? (yield* takeInventory(document))
  known.set(document, inventory)
  return inventory
}

function* takeInventory(document: JsonObject): Steps<ApiInventory> {
  const info = recordOf(document.info)
  const components = recordOf(document.components)
  const securitySchemes = Object.keys(recordOf(components.securitySchemes))
  const openapi = clippedValue(document.openapi, 16)
  const endpoints = yield* mapInSteps(
    operationsOf(document).filter(({ path }) => path.startsWith('/')),
    (placed) => describe(placed, document.security),
  )
  return {
    title: clippedValue(info.title, 80) ?? 'Untitled API',
    version: clippedValue(info.version, 40) ?? '1.0.0',
    ...(openapi && { openapi }),
    endpointCount: endpoints.length,
    schemaCount: Object.keys(recordOf(components.schemas)).length,
    protocols: sorted(endpoints.map(({ protocol }) => protocol)),
    hasSecurity: securitySchemes.length > 0,
    securitySchemes,
    tags: sorted(endpoints.flatMap(({ tags }) => tags)),
    endpoints,
    // Most who ask want another one: `digestFor`.
    get digest() {
      return writeDigest(this)
    },
  }
}

function describe(
  { method, path, operation, pathItems }: PlacedOperation,
  documentSecurity: unknown,
): InventoryEndpoint {
  const operationId = clippedValue(operation.operationId, 80)
  const summary = clippedValue(operation.summary, 120)
  const security =
    operation.security ?? pathItems.map((item) => item.security).find(Array.isArray) ?? documentSecurity
  return {
    id: formatOperationRef(method, path),
    method: method.toUpperCase(),
    path,
    ...(operationId && { operationId }),
    ...(summary && { summary }),
    tags: listOf(operation.tags).filter(isText),
    protocol: detectOperationProtocol(operation, pathItems[0]),
    hasParams: [operation, ...pathItems].some(({ parameters }) => listOf(parameters).length > 0),
    hasRequestBody: isRecord(operation.requestBody),
    secured: Array.isArray(security) && security.length > 0 && security.every(isRecord),
  }
}
