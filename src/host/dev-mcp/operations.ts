import { isRecord, type JsonObject, textOf } from '../../base/record'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { formatOperationRef, parseOperationRef } from '../../openapi/operation-ref'
import { getOperation, listOperations } from '../../openapi/path-item'
import { dereference } from '../../openapi/references/resolve-reference'

export interface LocatedOperation {
  ref: string
  method: string
  path: string
  operation: Operation
}

export function operationsOf(document: OpenApiDocument): LocatedOperation[] {
  const paths = isRecord(document.paths) ? document.paths : {}
  return Object.entries(paths).flatMap(([path, item]) =>
    path.startsWith('/')
      ? listOperations(dereference(item, document)).map(([method]) => located(document, method, path))
      : [],
  )
}

/** Fails with a hint for whoever spelled the reference. */
export function findOperation(document: OpenApiDocument, ref: unknown): LocatedOperation {
  const place = parseOperationRef(String(ref))
  const item = place && isRecord(document.paths) && document.paths[place.path]
  if (!place || !isRecord(getOperation(dereference(item, document) as JsonObject, place.method))) {
    throw new Error(`There is no operation "${ref}". list_operations knows them all.`)
  }
  return located(document, place.method, place.path)
}

/** The operation with the parameters of its path, and without references at the top. */
function located(document: OpenApiDocument, method: string, path: string): LocatedOperation {
  const item = dereference(document.paths![path], document) as JsonObject
  const operation = dereference(getOperation(item, method), document) as Operation
  const parameters = new Map<string, JsonObject>()
  for (const written of [item.parameters, operation.parameters].flatMap((each) =>
    Array.isArray(each) ? each : [],
  )) {
    const parameter = dereference(written, document)
    if (isRecord(parameter)) parameters.set(`${textOf(parameter.in)} ${textOf(parameter.name)}`, parameter)
  }
  return {
    ref: formatOperationRef(method, path),
    method,
    path,
    operation: { ...operation, ...(parameters.size > 0 && { parameters: [...parameters.values()] }) },
  }
}
