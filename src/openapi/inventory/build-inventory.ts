import { clippedValue } from '../../base/clipped'
import { isRecord, isText, listOf, recordOf } from '../../base/record'
import { atOnce, mapInSteps, type Steps } from '../../base/steps'
import type { OpenApiDocument } from '../document'
import { formatOperationRef } from '../operation-ref'
import { endpointsOf, type PlacedOperation } from '../reading/operations'
import { isOpen, signInWays } from '../reading/sign-in'
import { readWhole } from '../reading/whole-document'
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
  const whole = yield* readWhole(document)
  const inventory = known.get(whole) ?? (yield* takeInventory(whole, document))
  known.set(whole, inventory)
  return inventory
}

function* takeInventory(document: OpenApiDocument, written: OpenApiDocument): Steps<ApiInventory> {
  const info = recordOf(document.info)
  const components = recordOf(document.components)
  const securitySchemes = Object.keys(recordOf(components.securitySchemes))
  const openapi = clippedValue(written.openapi ?? written.swagger, 16)
  const endpoints = yield* mapInSteps(endpointsOf(document), (placed) => describe(placed, document))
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

function describe(placed: PlacedOperation, document: OpenApiDocument): InventoryEndpoint {
  const { method, path, operation, pathItems } = placed
  const operationId = clippedValue(operation.operationId, 80)
  const summary = clippedValue(operation.summary, 120)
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
    secured: !isOpen(signInWays(document, placed)),
  }
}
