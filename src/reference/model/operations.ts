import { isRecord, recordOf, textOf } from '../../base/record'
import { atOnce, mapInSteps, type Steps } from '../../base/steps'
import type { TreeNode } from '../../base/tree'
import type { OpenApiDocument, Operation, Parameter, RequestBody, Response } from '../../openapi/document'
import { fragmentKeys } from '../../openapi/json-pointer'
import { listOperations } from '../../openapi/path-item'
import { operationParameters, operationsOf, type PlacedOperation } from '../../openapi/reading/operations'
import { dereference, dereferencePath, follow, isReference } from '../../openapi/references/resolve-reference'

/** One operation as a reader meets it. Its objects are the document's own: read them, never change them. */
export interface ReferenceOperation {
  /** The operationId, else "get:/pets". */
  id: string
  path: string
  /** Lower case. */
  method: string
  summary: string
  /** Its own, then what its path says of all that can be done there. */
  description?: string
  operationId?: string
  deprecated: boolean
  tags: string[]
  /** Those of the path, overridden by the operation's own. */
  parameters: Parameter[]
  requestBody?: RequestBody
  /** By status code, in the document's order. */
  responses: Map<string, Response>
  /** The API calls its reader: `path` is the name of a webhook, or tells from what request the address of a callback comes. */
  isIncoming?: boolean
  /** What the API calls on account of this operation. */
  callbacks?: ReferenceOperation[]
  raw: Operation
}

export const parseOperations = (document: unknown): ReferenceOperation[] => atOnce(readOperations(document))

export function* readOperations(document: unknown): Steps<ReferenceOperation[]> {
  const own = yield* mapInSteps(operationsOf(document), (found) =>
    describeOperation(document as OpenApiDocument, found),
  )
  const webhooks = yield* mapInSteps(operationsOf(document, 'webhooks'), (found) => ({
    ...describeOperation(document as OpenApiDocument, found),
    isIncoming: true,
  }))
  return withOwnIds([...own, ...webhooks])
}

/** An operationId belongs to the first that has it: method and path tell the others apart. */
function withOwnIds(operations: ReferenceOperation[]): ReferenceOperation[] {
  const taken = new Set<string>()
  return operations.map((operation) => {
    const { id, method, path } = operation
    const own = taken.has(id) ? { ...operation, id: `${method}:${path}` } : operation
    taken.add(own.id)
    return own
  })
}

function callbacksOf(document: OpenApiDocument, operation: Operation): ReferenceOperation[] {
  const items = Object.values(recordOf(operation.callbacks)).flatMap((callback) =>
    Object.entries(recordOf(dereference(callback, document))).filter(
      ([address]) => !address.startsWith('x-'),
    ),
  )
  return items.flatMap(([path, written]) => {
    const item = recordOf(dereferencePath(written, document))
    return listOperations(item).map(([method, operation]) => {
      const found = { path, method, operation, itemKeys: [], pathItems: [item] }
      return { ...describeOperation(document, found, false), isIncoming: true }
    })
  })
}

export function describeOperation(
  document: OpenApiDocument,
  found: PlacedOperation,
  hasCallbacks = true,
): ReferenceOperation {
  const { path, method, operation: raw } = found
  const operationId = textOf(raw.operationId) || undefined
  const requestBody = follow(raw.requestBody, document)
  return {
    id: operationId || `${method}:${path}`,
    path,
    method,
    summary: textOf(raw.summary) || operationId || `${method.toUpperCase()} ${path}`,
    description: descriptionOf(found) || undefined,
    operationId,
    deprecated: raw.deprecated === true,
    tags: Array.isArray(raw.tags) ? raw.tags.filter((tag) => typeof tag === 'string') : [],
    parameters: operationParameters(document, found).filter((parameter) => !isReference(parameter)),
    requestBody: isRecord(requestBody) ? withSoundContent(requestBody) : undefined,
    responses: resolvedResponses(document, raw.responses),
    ...(hasCallbacks && raw.callbacks && { callbacks: callbacksOf(document, raw) }),
    raw,
  }
}

function descriptionOf({ operation, pathItems }: PlacedOperation): string {
  const ofPath = pathItems.map(({ description, summary }) => textOf(description) || textOf(summary))
  return [textOf(operation.description), ofPath.find(Boolean)]
    .filter((text, at) => text && (at === 0 || text !== operation.summary))
    .join('\n\n')
}

/** Whoever has only begun to write the content has described none yet. */
const withSoundContent = <Holder extends RequestBody | Response>(holder: Holder): Holder =>
  holder.content === undefined || isRecord(holder.content) ? holder : { ...holder, content: undefined }

function resolvedResponses(document: unknown, responses: unknown): Map<string, Response> {
  const resolved = new Map<string, Response>()
  for (const [status, entry] of isRecord(responses) ? Object.entries(responses) : []) {
    const response = follow(entry, document)
    if (isRecord(response)) resolved.set(status, withSoundContent(response))
  }
  return resolved
}

/** In the viewer's English. */
export const incomingHint = 'The API sends these requests to an address of yours.'

/** Links have dashes in place of blanks. */
export const isSameTag = (tag: string, linked: string): boolean =>
  tag.replace(/\s/g, '-') === linked.replace(/\s/g, '-')

/** What a link in a description means, such as "#/paths/~1pets/get", "#operation/listPets" or "#tag/Pets". */
export function linkedOperation(
  operations: ReferenceOperation[],
  fragment: string,
): ReferenceOperation | undefined {
  // "#tag/Pets/operation/listPets" says no more than its end.
  const [section, name = '', ...rest] = fragmentKeys(
    fragment.replace(/^#(\/|tag\/[^/]+\/(?=operation\/))?/, '/'),
  )
  switch (section) {
    case 'paths': {
      const ofPath = operations.filter(({ path }) => path === name)
      return ofPath.find(({ method }) => method === rest[0]) ?? ofPath[0]
    }
    case 'operation':
      return operations.find(({ id }) => id === [name, ...rest].join('/'))
    case 'tag':
      return operations.find(({ tags }) => tags.some((tag) => isSameTag(tag, name)))
  }
}

/** Without an id the first one. */
export const findReferenceOperation = (
  operations: ReferenceOperation[],
  id?: string,
): ReferenceOperation | undefined =>
  id ? operations.find((operation) => operation.id === id) : operations[0]

/** Finds the operation of a tree node. */
export function operationFinder(
  operations: ReferenceOperation[],
): (node: TreeNode) => ReferenceOperation | undefined {
  const byId = new Map<string, ReferenceOperation>()
  const byPlace = new Map<string, ReferenceOperation>()
  const place = (method: unknown, path: unknown) => `${method} ${path}`
  // Backwards, so that the first of several wins.
  for (const operation of operations.toReversed()) {
    byId.set(operation.id, operation)
    byPlace.set(place(operation.method, operation.path), operation)
  }
  return ({ id, metadata = {} }) =>
    byPlace.get(place(metadata.method, metadata.path)) ??
    byId.get(id) ??
    byId.get(String(metadata.operationId))
}
