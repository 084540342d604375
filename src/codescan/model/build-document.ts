/*
 * Turns the flat list of scanned operations into an OpenAPI document, grouping them by path. Each
 * served operation is stripped of the scan's own members by toOperation before it enters its path
 * item. Components are gathered from the project and its operations, and a part that would be
 * empty is left out.
 */
import { recordOf } from '../../base/record'
import { type OpenApiDocument, type Operation, type PathItem, setMember } from '../../openapi/document'
import { setOperation } from '../../openapi/path-item'
import { isReference } from '../../openapi/references/resolve-reference'
import { fromScanBody, fromScanResponses } from './media-lists'
import type { ScanOperation, ScanProject } from './records'

/** The document that a scanned project stands for. The same project always gives the same one. */
export function buildDocument(project: ScanProject): OpenApiDocument {
  const paths: Record<string, PathItem> = {}
  for (const operation of project.operations) {
    if (operation.served === false) continue
    // GET and POST of "/pets" share one item. The own-property check keeps a path called
    // "constructor" from finding what plain objects inherit.
    const item = Object.hasOwn(paths, operation.path) ? paths[operation.path]! : {}
    setOperation(item, operation.method, toOperation(operation))
    setMember(paths, operation.path, item)
  }
  const schemas = Object.fromEntries((project.components ?? []).map(({ name, schema }) => [name, schema]))
  // On equal names the later operation wins, and all win over the project. Operations without
  // schemes are skipped by Object.assign.
  const securitySchemes = Object.assign(
    { ...recordOf(project.securitySchemes) },
    ...project.operations.map((operation) => operation.securitySchemes),
  )
  const components = {
    ...recordOf(project.definitions),
    ...(Object.keys(schemas).length > 0 && { schemas }),
    ...(Object.keys(securitySchemes).length > 0 && { securitySchemes }),
  }
  return {
    openapi: '3.2.0',
    info: { title: project.title?.trim() || 'Scanned API', version: project.version ?? '1.0.0' },
    ...(Array.isArray(project.servers) && { servers: project.servers }),
    paths,
    ...(Object.keys(components).length > 0 && { components }),
  } as OpenApiDocument
}

/** Members that a scan keeps for itself; all others belong to the operation. */
export function toOperation(scanned: ScanOperation): Operation {
  // Whatever is not named here reaches the document through rest, so a new scan-only member must
  // be added to this list.
  const {
    method: _,
    path: __,
    gaps: ___,
    confidence: ____,
    origin: _____,
    review: ______,
    differences: _______,
    securitySchemes: ________,
    address: _________,
    foundAt: __________,
    served: ___________,
    parameters,
    requestBody,
    responses,
    ...rest
  } = scanned
  return {
    ...rest,
    ...(parameters?.length > 0 && { parameters }),
    ...(requestBody && { requestBody: fromScanBody(requestBody) }),
    responses: fromScanResponses(
      (responses ?? []).map((response) =>
        isReference(response) ? response : { ...response, description: response.description ?? '' },
      ),
    ),
  }
}
