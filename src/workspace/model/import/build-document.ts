/*
 * Turns a list of requests into one OpenAPI document. Each request is first placed: its address,
 * parameters and credentials are read, and it joins those with the same path shape and method.
 * Only when all are placed can the most frequent server be found, and then each group becomes one
 * operation. The operations share one map of security schemes and fill it as they are built, so
 * the components are written after the last of them. What is replaced, merged or left out on the
 * way is noted in `warnings`.
 */
import type { JsonObject } from '../../../base/record'
import type { OpenApiDocument, Operation, PathItem, Response, Server } from '../../../openapi/document'
import { isMethodToken, setOperation } from '../../../openapi/path-item'
import { bodyOf } from './build-body'
import { type FoundParameter, parametersOf } from './build-parameters'
import { responsesOf } from './build-responses'
import { openText } from './credentials'
import { type Address, readAddress } from './read-address'
import { readCredentials } from './read-credentials'
import type { SourceApi, SourceAuth, SourceRequest } from './source-api'
import type { Warnings } from './warnings'

/** A request on its way into the document. */
export interface PlacedRequest extends SourceRequest {
  /** Names it among the others and in warnings. */
  label: string
  address: Address
  parameters: FoundParameter[]
  /** One at least is needed; empty for none. */
  proofs: SourceAuth[]
}

/**
 * `path` keeps the spelling of the first request with this shape; later ones adopt it.
 */
interface Place {
  path: string
  /** By method. */
  requests: Map<string, PlacedRequest[]>
}

/** An OpenAPI 3.2 document with every request in it. Requests with the same method and path share an operation. */
export function buildDocument(api: SourceApi, warnings: Warnings): OpenApiDocument {
  const places = new Map<string, Place>()
  for (const request of api.requests) {
    const placed = place(request, api.variables, warnings)
    const { path, pathValues } = placed.address
    // "/pets/{id}" and "/pets/{petId}" are the same place.
    const shape = path.replace(/\{[^{}]*\}/g, '{}')
    const existing = places.get(shape) ?? { path, requests: new Map() }
    places.set(shape, existing)
    // Parameters must be named as in the path that ends up in the document: with `/pets/{id}`
    // placed first, the value of `/pets/{petId}` is entered as `id`. The name therefore follows
    // the spread and overrules the field's own. This relies on `pathValues` having its entries in
    // the order of the placeholders.
    const names = [...existing.path.matchAll(/\{([^{}]*)\}/g)].map(([, name]) => name!)
    placed.parameters.unshift(
      ...pathValues.map((field, index) => ({ in: 'path', ...field, name: names[index]! })),
    )
    const method = isMethodToken(request.method) ? request.method.toUpperCase() : 'GET'
    // Compared in upper case, so a method that is merely written small raises no warning.
    if (method !== request.method.toUpperCase())
      warnings.add('Unusable methods were replaced by GET', placed.label)
    existing.requests.set(method, [...(existing.requests.get(method) ?? []), placed])
  }

  // Needs every request, so it can't move into the loop above. It is undefined when no address has
  // a server.
  const main = mostFrequent([...places.values()].flatMap(({ requests }) => [...requests.values()].flat()))
  const schemes = new Map<string, JsonObject>()
  const paths: Record<string, PathItem> = {}
  for (const { path, requests } of places.values()) {
    const pathItem: PathItem = {}
    for (const [method, group] of requests) {
      setOperation(pathItem, method, operationOf(group, main, schemes, api, warnings))
      if (group.length > 1) {
        warnings.add('Requests with the same method and path share one operation', `${method} ${path}`)
      }
    }
    paths[path] = pathItem
  }
  return {
    openapi: '3.2.0',
    info: {
      title: api.title,
      ...(api.description && { description: openText(api.description) }),
      version: api.version || '1.0.0',
    },
    ...(main && { servers: [main] }),
    ...(api.tags.length > 0 && { tags: api.tags }),
    paths,
    ...(schemes.size > 0 && { components: { securitySchemes: Object.fromEntries(schemes) } }),
  }
}

function place(
  request: SourceRequest,
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): PlacedRequest {
  const address = readAddress(request.url, variables, request.pathValues)
  // An empty name falls back to method and path, such as `GET /pets`.
  const label = request.name || `${request.method.toUpperCase()} ${address.path}`
  for (const name of Object.keys(address.server?.variables ?? {})) {
    warnings.add(
      'Variables of server addresses have no value here: set a default, or choose an environment',
      name,
    )
  }
  const { parameters, proofs } = readCredentials(request, address)
  if (proofs.length > 0) {
    warnings.add('Credentials were left out; the document only says which kind a request needs', label)
  }
  return { ...request, label, address, parameters, proofs }
}

/** The server of most requests stands for the whole document. */
function mostFrequent(requests: readonly PlacedRequest[]): Server | undefined {
  // Counted by URL, with the first server seen standing for the others of the same URL. The map
  // keeps its order and the sort is stable, so counts of 2, 3 and 3 give the second server.
  const counts = new Map<string, { server: Server; count: number }>()
  for (const { server } of requests.map(({ address }) => address)) {
    if (!server) continue
    const entry = counts.get(server.url!) ?? { server, count: 0 }
    entry.count++
    counts.set(server.url!, entry)
  }
  return [...counts.values()].sort((a, b) => b.count - a.count)[0]?.server
}

function operationOf(
  group: readonly PlacedRequest[],
  main: Server | undefined,
  schemes: Map<string, JsonObject>,
  { variables }: SourceApi,
  warnings: Warnings,
): Operation {
  // A group is created together with its first request and is never empty, so the cast holds.
  const [first] = group as [PlacedRequest]
  const folders = unique(group.flatMap(({ folder }) => folder ?? []))
  // One server for each URL; where several share one, the last replaces the earlier ones.
  const servers = [
    ...new Map(group.flatMap(({ address: { server } }) => (server ? [[server.url, server]] : []))).values(),
  ]
  // One request to another server is enough to list all servers of the group, the main one
  // included, because `servers` of an operation replaces the document's list instead of adding to
  // it.
  const isElsewhere = servers.some(({ url }) => url !== main?.url)
  const parameters = parametersOf(group, variables)
  const { requestBody, extensions } = bodyOf(group, variables, warnings)
  // A shared operation describes itself by a list of its requests, while its summary stays the
  // label of the first.
  const description = group.length > 1 ? listOf(group) : first.description
  const security = securityOf(group, schemes)
  return {
    ...(folders.length > 0 && { tags: folders }),
    summary: openText(first.label),
    ...(description && { description: openText(description) }),
    ...(isElsewhere && { servers }),
    ...(parameters.length > 0 && { parameters }),
    ...(requestBody && { requestBody }),
    responses: responsesOf(group) as Record<string, Response>,
    ...(security && { security }),
    ...extensions,
  }
}

/** Every request stays findable by its name. */
const listOf = (group: readonly PlacedRequest[]): string =>
  group
    .map(
      ({ label, description }) =>
        `- **${label}**${description ? `: ${description.replace(/\n/g, '\n  ')}` : ''}`,
    )
    .join('\n')

function securityOf(group: readonly PlacedRequest[], schemes: Map<string, JsonObject>) {
  // Each request yields one requirement, an empty object if it has no proofs. Building them also
  // enters new schemes into `schemes`.
  const requirements = group.map(({ proofs }) =>
    Object.fromEntries(proofs.map((proof) => [nameOf(proof, schemes), proof.scopes ?? []])),
  )
  const distinct = [
    ...new Map(requirements.map((requirement) => [JSON.stringify(requirement), requirement])).values(),
  ]
  // Without any proof the operation gets no `security`. If only some requests need one, the empty
  // requirement of the others stays in the list, which in OpenAPI makes credentials optional.
  return distinct.some((requirement) => Object.keys(requirement).length > 0) ? distinct : undefined
}

/** The name of a scheme in the document, which gets it when it is new. */
function nameOf({ name, scheme }: SourceAuth, schemes: Map<string, JsonObject>): string {
  // Each run of characters that a component key can't have becomes one underscore: `My API key`
  // turns into `My_API_key`.
  const wanted = name.replace(/[^\w.-]+/g, '_')
  // Tries `key`, `key_2`, `key_3` and so on until a name is free or already holds an equal scheme.
  // Equal schemes thus share an entry, and different ones of the same name don't overwrite each
  // other. Equality is that of the JSON text, so the order of properties counts.
  for (let count = 1; ; count++) {
    const key = count === 1 ? wanted : `${wanted}_${count}`
    const existing = schemes.get(key)
    if (!existing) schemes.set(key, scheme)
    if (!existing || JSON.stringify(existing) === JSON.stringify(scheme)) return key
  }
}

/**
 * A set keeps the order of first appearance, so the tags of an operation follow its requests.
 */
const unique = <Item>(items: readonly Item[]): Item[] => [...new Set(items)]
