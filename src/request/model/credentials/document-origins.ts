/*
 * Collects the origins of the servers that a document names and keeps the list for as long as the
 * document object lives. A document is read on the first call only; later calls with the same
 * object get the same list, so a change counts once it comes as a new object.
 */
import { isRecord, textOf } from '../../../base/record'
import type { OpenApiDocument } from '../../../openapi/document'
import { operationProtocol } from '../../../openapi/operation-protocol'
import { operationsOf, ownServers } from '../../../openapi/reading/operations'
import { serversOf } from '../../../openapi/reading/servers'
import { requestProtocols } from '../request-protocols'
import { originOf } from './credential-home'
import { grpcUrl } from './grpc-url'

/** A document may have thousands of operations, and each request asks. */
const known = new WeakMap<OpenApiDocument, readonly string[]>()

/** Of all servers that a document names: for itself, for a part of it, or where it gives out tokens. */
export function documentOrigins(document: OpenApiDocument): readonly string[] {
  const origins = known.get(document) ?? readOrigins(document)
  known.set(document, origins)
  return origins
}

function readOrigins(document: OpenApiDocument): string[] {
  const found = new Set<string>()
  // Takes whatever the document holds there: an address without a server, such as `/v1`, has no
  // origin and is dropped.
  const add = (url: unknown) => {
    const origin = originOf(textOf(url))
    if (origin) found.add(origin)
  }
  for (const { url } of serversOf(document)) add(url)
  for (const described of operationsOf(document)) {
    const { operation } = described
    if (ownServers(described)) for (const { url } of serversOf(document, described)) add(url)
    const protocol = operationProtocol(operation)
    const { urlMember } = requestProtocols[protocol]
    const config = operation[`x-${protocol}`]
    if (!urlMember || !isRecord(config)) continue
    const address = textOf(config[urlMember])
    add(protocol === 'grpc' ? grpcUrl(address, config.tls === true) : address)
  }
  for (const scheme of Object.values(
    document.components?.securitySchemes ?? document.securityDefinitions ?? {},
  )) {
    if (!isRecord(scheme)) continue
    // Swagger 2 writes `tokenUrl` on the scheme itself, OpenAPI 3 in each of its flows, so both
    // are looked at.
    for (const flow of [scheme, ...Object.values(isRecord(scheme.flows) ? scheme.flows : {})])
      if (isRecord(flow)) for (const member of ['tokenUrl', 'refreshUrl']) add(flow[member])
  }
  return [...found]
}
