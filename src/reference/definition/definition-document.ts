import { isRecord, type JsonObject } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { dump } from '../../editor/engine/yaml/write'
import type { OpenApiDocument, PathItem } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { deleteOperation, listOperationMethods } from '../../openapi/path-item'
import { dereference } from '../../openapi/references/resolve-reference'

/**
 * A document of one operation, from the JSON text of its path item or of a part of a document with `paths`. Null for
 * any other text.
 */
export function definitionDocument(json: string, { path, method }: EndpointLocation): OpenApiDocument | null {
  const part = parsed(json)
  if (!part) return null
  const { paths = { [path]: part }, ...rest } = isRecord(part.paths) ? (part as OpenApiDocument) : {}
  // Of a path that shares its description with others, only what is about to be written is shown.
  const pathItem = (dereference(paths[path], { ...rest, paths }) ?? {}) as PathItem
  for (const other of listOperationMethods(pathItem)) {
    if (other !== method.toLowerCase()) deleteOperation(pathItem, other)
  }
  const info = { title: 'Preview', version: '1.0.0' }
  const version = rest.swagger ? {} : { openapi: '3.2.0' }
  return { ...version, info, ...rest, paths: { [path]: pathItem } }
}

function parsed(json: string): JsonObject | null {
  const value = tryJson(json)
  return isRecord(value) ? value : null
}

export const definitionYaml = (document: unknown): string => dump(document, { noRefs: true, lineWidth: 100 })
