/*
 * Cleans up an operation that is already in the document and returns a changed copy. Its server is
 * dealt with first, because that decides both what the document looks like and whether the
 * operation still lists servers. Then missing path variables are declared, the operation is fitted
 * to the document, and its members are put in order. What neighbouring paths say about a variable
 * is preferred to a plain string.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { OpenApiDocument, Operation, Parameter, Server } from '../document'
import type { EndpointLocation } from '../move-operation'
import { getOperation, listOperations, withOperation } from '../path-item'
import { templateNames } from '../path-template'
import { serversOf } from '../reading/servers'
import { wholeOf } from '../reading/whole-document'
import { dereference } from '../references/resolve-reference'
import { documentServers } from '../upgrade/servers-20-to-30'
import { usualOrder } from '../usual-order'
import { detectVersion } from '../version'
import { fitOperation } from './fit-operation'

/**
 * A new operation as a person would have written it: its members in the usual order, no empty lists, every variable of
 * its path declared, and no server that the whole document has.
 */
export function tidyOperation(
  document: OpenApiDocument,
  { path, method }: EndpointLocation,
): OpenApiDocument {
  // Servers are taken out here and put back below unless the document has them, so that a shared
  // one is not written twice.
  const { servers, ...rest } = getOperation(document.paths?.[path], method) ?? {}
  const { document: base, isShared } = shareServer(document, servers)
  const parameters = withPathParameters(base, path, rest.parameters)
  const operation = fitOperation(base, { ...rest, parameters, ...(!isShared && servers && { servers }) })
  const pathItem = withOperation(base.paths?.[path], method, inUsualOrder(operation))
  return { ...base, paths: { ...base.paths, [path]: pathItem } }
}

function withPathParameters(document: OpenApiDocument, path: string, own: Parameter[] = []): Parameter[] {
  const shared = document.paths?.[path]?.parameters ?? []
  // One reference among the parameters is enough for no variable to be added, as a second
  // declaration of the same name and place would make the document invalid.
  const isDeclared = (name: string) =>
    // What a reference leads to may be any of them.
    [own, shared].flat().some((known) => known?.$ref || (known?.in === 'path' && known.name === name))
  const missing = templateNames(path).filter((name) => !isDeclared(name))
  return [
    ...missing.map(
      (name) =>
        asInNeighbour(document, path, name) ?? {
          name,
          in: 'path',
          required: true,
          schema: { type: 'string' },
        },
    ),
    ...own,
  ]
}

/** "/customers/{id}/orders" has the customer that "/customers/{id}" describes. */
function asInNeighbour(document: OpenApiDocument, path: string, name: string): Parameter | undefined {
  // Cuts the path right after the variable, where the 2 stands for its braces: for "id" in
  // "/customers/{id}/orders" that is 11 + 2 + 2 = 15 characters, "/customers/{id}".
  const way = path.slice(0, path.indexOf(`{${name}}`) + name.length + 2)
  return Object.entries(document.paths ?? {})
    .filter(([other]) => other.startsWith(way) && other !== path)
    .flatMap(([, item]) => [...listOperations(item).map(([, operation]) => operation), item])
    .flatMap((described) => listOf(described?.parameters))
    .find((written) => {
      // Resolved just for the comparison. What is returned is the parameter as written, so a
      // neighbour's reference is reused as a reference.
      const parameter = recordOf(dereference(written, document))
      return parameter.in === 'path' && parameter.name === name
    }) as Parameter | undefined
}

function inUsualOrder(operation: Operation): Operation {
  // Other empty lists stay, since they can have a meaning: an empty security list lifts the
  // requirement of the whole document.
  const isEmpty = (name: string) =>
    (name === 'tags' || name === 'parameters') &&
    Array.isArray(operation[name]) &&
    operation[name].length === 0
  // A set keeps the first position of a name, so members with a usual place come first and the
  // remaining ones follow in the order they had.
  const names = new Set([...usualOrder.filter((name) => name in operation), ...Object.keys(operation)])
  return Object.fromEntries(
    [...names].filter((name) => !isEmpty(name)).map((name) => [name, operation[name]]),
  )
}

/** The first operation's server becomes that of the document; no other operation relies on there being none. */
function shareServer(document: OpenApiDocument, servers: Server[] = []) {
  const [server, ...more] = servers
  // With several servers there is no single one to share, so they stay with the operation.
  if (!server || more.length > 0) return { document, isShared: false }
  // All the rest of a large document would be read for nothing.
  const { paths: _, definitions: __, ...head } = document
  const shared = serversOf(wholeOf({ ...head, paths: {} }))
  if (documentServers(document).length > 0) {
    const isShared = shared.some(({ url }) => url.replace(/\/$/, '') === server.url)
    // Operations of version 2.0 cannot name a server of their own, so a different address ends in
    // an error here. Where the document's servers are all marked as guessed, it goes on.
    if (!isShared && detectVersion(document) === '2.0' && shared.some(({ isGuessed }) => !isGuessed)) {
      throw new Error(
        'A document of version 2.0 has one server, and this request goes to another one. Choose its server, or upgrade the document.',
      )
    }
    return { document, isShared }
  }
  // The new operation is in the document by now and accounts for one entry itself.
  const operations = Object.values(document.paths ?? {}).flatMap((item) => Object.keys(item ?? {}))
  if (operations.length > 1) return { document, isShared: false }
  // Where people look for it: above the paths.
  const entries = Object.entries(document).filter(([name]) => name !== 'servers')
  // After openapi and info this gives 2, just ahead of the paths. Without info the search yields
  // -1, so the place is 0, the very top.
  const place = entries.findIndex(([name]) => name === 'info') + 1
  const address = detectVersion(document) === '2.0' ? addressFor20(server) : { servers: [server] }
  return {
    document: Object.fromEntries(entries.toSpliced(place, 0, ...Object.entries(address))) as OpenApiDocument,
    isShared: true,
  }
}

function addressFor20({ url = '' }: Server): JsonObject {
  if (!URL.canParse(url)) return {}
  const { host, pathname, protocol } = new URL(url)
  return { host, ...(pathname !== '/' && { basePath: pathname }), schemes: [protocol.slice(0, -1)] }
}
