import { isRecord, type JsonObject } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { dump } from '../../editor/engine/yaml/write'
import type { OpenApiDocument, PathItem } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { getOperation, pathItemMethods, setOperation } from '../../openapi/path-item'
import { dereferencePath } from '../../openapi/references/resolve-reference'

/**
 * A document of one operation, from the JSON text of its path item or of a part of a document with `paths`. Null for
 * any other text.
 */
export function definitionDocument(json: string, place: EndpointLocation): OpenApiDocument | null {
  const part = parsed(json)
  if (!part) return null
  return onlyOperation(isRecord(part.paths) ? part : { paths: { [place.path]: part } }, place)
}

/** The document without all else that can be called. */
export function onlyOperation(
  document: OpenApiDocument,
  { path, method }: EndpointLocation,
): OpenApiDocument {
  const { paths = {}, ...rest } = document
  // Of a path that shares its description with others, only what is about to be written is shown.
  const whole = (dereferencePath(paths[path], document) ?? {}) as PathItem
  const others = [...pathItemMethods, 'additionalOperations'].filter((name) => name !== method.toLowerCase())
  const pathItem: PathItem = { ...whole }
  for (const name of others) delete pathItem[name]
  const operation = getOperation(whole, method)
  if (operation) setOperation(pathItem, method, operation)
  const info = { title: 'Preview', version: '1.0.0' }
  const version = rest.swagger ? {} : { openapi: '3.2.0' }
  return { ...version, info, ...rest, paths: { [path]: pathItem } }
}

function parsed(json: string): JsonObject | null {
  const value = tryJson(json)
  return isRecord(value) ? value : null
}

export const definitionYaml = (document: unknown): string => dump(document, { noRefs: true, lineWidth: 100 })
