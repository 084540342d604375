import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { parseTarget } from '../../chat/model/proposal/focused-scope'
import type { OpenApiDocument } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import { normalizeEndpointPath } from '../../openapi/inventory/endpoint-path'
import { formatOperationRef } from '../../openapi/operation-ref'
import { readSpecTree } from '../../openapi/parse-spec'
import { findOperation, type PlacedOperation } from '../../openapi/reading/operations'
import { signInWays } from '../../openapi/reading/sign-in'
import { wholeOf } from '../../openapi/reading/whole-document'
import { resolveLocalPointer } from '../../openapi/references/local-reference'
import { publicPart } from '../../openapi/secrets/document'
import { usualRoom } from './room'

/**
 * One operation with all that it refers to, as JSON: a model that is to change it sees it whole, however large the
 * document is. Components that have no room are counted.
 */
export function buildTargetContext(
  text: string,
  target: string,
  longest = usualRoom.target,
): string | undefined {
  const written = readSpecTree(text)
  const place = parseTarget(target)
  if (!isRecord(written) || !place) return undefined
  const wanted = normalizeEndpointPath(place.path)
  const findIn = (document: OpenApiDocument) =>
    [place.path, ...Object.keys(recordOf(document.paths))]
      .filter((path, index) => index === 0 || normalizeEndpointPath(path) === wanted)
      .map((path) => findOperation(document, { ...place, path }))
      .find((operation) => operation !== undefined)
  // Changes are made to what is written there; what stands in another file can only be read.
  const document = findIn(written) ? written : wholeOf(written)
  const found = findIn(document)
  if (!found) return undefined

  const { operation, pathItems } = found
  const pathParameters = pathItems.flatMap(({ parameters }) => listOf(parameters))
  const context: JsonObject = {
    target: formatOperationRef(found.method, found.path),
    operation,
    ...(pathParameters.length > 0 && { pathParameters }),
    ...(document !== written && { note: 'It stands in another file: no proposal can change it.' }),
    ...signIn(wholeOf(written), found),
  }
  const components = reachableFrom([operation, pathParameters], document)
  const fitting: JsonObject = {}
  let length = JSON.stringify({ ...context, referencedComponents: {} }).length
  for (const [reference, value] of components) {
    length += JSON.stringify({ [reference]: value }).length - 1
    if (length > longest) break
    fitting[reference] = value
  }
  const kept = Object.keys(fitting).length
  if (kept > 0) context.referencedComponents = fitting
  if (kept < components.size) {
    context.contextNote = `${components.size - kept} referenced component(s) omitted due to context size. Do not invent unseen details; read those that matter with spec.getSchema: ${[
      ...components.keys(),
    ]
      .slice(kept, kept + 40)
      .map((reference) => reference.split('/').at(-1))
      .join(', ')}`
  }
  return exactJson(publicPart(context), document, 2)
}

/** How a caller signs in: an operation only names the schemes. */
function signIn(document: OpenApiDocument, found: PlacedOperation): JsonObject {
  const ways = signInWays(document, found)
  const known = ways.flat().filter(({ scheme }) => scheme.type !== undefined)
  if (known.length === 0) return {}
  return {
    security: ways.map((way) => Object.fromEntries(way.map(({ name, scopes }) => [name, scopes]))),
    securitySchemes: Object.fromEntries(known.map(({ name, scheme }) => [name, scheme])),
  }
}

/** All that the values refer to within the document, the nearest first. */
function reachableFrom(values: unknown[], document: JsonObject): Map<string, unknown> {
  const found = new Map<string, unknown>()
  const visited = new Set<string>()
  const references = values.flatMap(referencesIn)
  // The list grows while it is walked.
  for (const reference of references) {
    if (visited.has(reference)) continue
    visited.add(reference)
    const value = resolveLocalPointer(reference, document)
    if (value === undefined) continue
    found.set(reference, value)
    for (const inner of referencesIn(value)) references.push(inner)
  }
  return found
}

/** Those within the document. */
export function referencesIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(referencesIn)
  if (!isRecord(value)) return []
  return Object.entries(value).flatMap(([key, member]) =>
    key === '$ref' && typeof member === 'string'
      ? member.startsWith('#/')
        ? [member]
        : []
      : referencesIn(member),
  )
}
