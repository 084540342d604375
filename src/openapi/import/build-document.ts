/*
 * Builds an OpenAPI document from the requests of a source, and returns it with the kept requests
 * and the variables. Each request is first placed: its address is read and its credentials are set
 * apart. Then servers are aligned, and requests are grouped by path and method into operations.
 * One map of security schemes is filled along the way, and one object for secrets sees every
 * request before its variables are read at the end.
 */
import type { JsonObject } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import type { OpenApiDocument, Operation, PathItem, Response, Server } from '../document'
import { isMethodToken, setOperation } from '../path-item'
import { withoutSecrets } from '../secrets/without-secrets'
import { sameValue } from '../text/same-value'
import { bodyOf } from './build-body'
import { parametersOf, valuesText } from './build-parameters'
import { responsesOf } from './build-responses'
import { groupBy } from './group-by'
import { type KeptRequest, keptRequest } from './kept-request'
import type { PlacedRequest } from './placed-request'
import { readAddress } from './read-address'
import { readCredentials } from './read-credentials'
import { SecretsAsVariables } from './secrets-as-variables'
import type { SourceApi, SourceAuth, SourceRequest, SourceVariable } from './source-api'
import type { Warnings } from './warnings'

/** An OpenAPI 3.2 document with every request in it. Requests with the same method and path share an operation. */
export function buildDocument(
  api: SourceApi,
  warnings: Warnings,
): { document: OpenApiDocument; requests: KeptRequest[]; variables: SourceVariable[] } {
  const secrets = new SecretsAsVariables(api)
  // Secret variables and those without a value are left out, so this map can't put a secret into
  // an address or a body.
  const variables = new Map(
    api.variables.flatMap(({ name, value, secret }) => (value && !secret ? [[name, value]] : [])),
  )
  // Which bases are shared shows only when all addresses are known, so every request is placed
  // first.
  const requests = underSharedBases(
    api.requests.map((request) => place(request, secrets.request(request), variables, warnings)),
  )
  // This has to follow the alignment of servers, which changes how often each one occurs.
  const main = mostFrequentServer(requests)
  const schemes = new Map<string, JsonObject>()
  // The source's own credentials come first, while the map is empty, so their scheme gets its name
  // without a clash.
  const security = api.auth ? [requirementOf([api.auth], schemes)] : undefined
  const paths: Record<string, PathItem> = {}
  const kept: KeptRequest[] = []
  // "/pets/{id}" and "/pets/{petId}" are the same place.
  const places = groupBy(requests, ({ address }) => address.path.replace(/\{[^{}]*\}/g, '{}'))
  for (const neighbours of places.values()) {
    // The first request names the path for all neighbours, whatever they call their parameters.
    const { path } = neighbours[0]!.address
    paths[path] = {}
    for (const [method, group] of groupBy(neighbours, (request) => usableMethod(request, warnings))) {
      // This is undefined when no request of the group has credentials. If the document asks for
      // some, the operation then gets an empty list, which lifts that demand in OpenAPI.
      const own = securityOf(group, schemes)
      // What the document says isn't said again.
      const exception = sameValue(own, security) ? undefined : (own ?? [])
      setOperation(paths[path], method, operationOf(path, group, main, exception, variables, warnings))
      // Requests are kept under the path and method of their operation, which may be spelled
      // differently from their own.
      kept.push(...group.map((request) => keptRequest({ path, method }, request)))
      for (const { scripts, label } of group)
        if (scripts) warnings.add('Scripts are not part of a document', label, true)
      if (group.length > 1) {
        const text = 'Requests with the same method and path share one operation'
        warnings.add(text, `${method} ${path}`, true)
      }
    }
  }
  // Put together only after the loop, as the operations add their security schemes to the map
  // while they are built.
  const document = {
    openapi: '3.2.0',
    info: {
      title: api.title,
      ...(api.description && { description: withoutSecrets(api.description) }),
      version: api.version || '1.0.0',
    },
    ...(main && { servers: [main] }),
    ...(api.tags.length > 0 && { tags: api.tags }),
    ...(security && { security }),
    paths,
    ...(schemes.size > 0 && { components: { securitySchemes: Object.fromEntries(schemes) } }),
  }
  return { document, requests: kept, variables: secrets.variables }
}

/** @param request without its secrets */
function place(
  { url, pathValues }: SourceRequest,
  request: SourceRequest,
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): PlacedRequest {
  // The address is read from the request as it was, while the rest comes from the copy without
  // secrets.
  const address = readAddress(url, variables, pathValues)
  // A request without a name is called by its method and path, such as "GET /pets".
  const label = request.name || `${request.method.toUpperCase()} ${address.path}`
  for (const name of Object.keys(address.server?.variables ?? {})) {
    warnings.addTask(
      'Variables of server addresses have no value here: set a default, or choose an environment',
      name,
    )
  }
  const { parameters, proofs } = readCredentials(request, address)
  if (proofs.length > 0) {
    const text = 'Credentials were left out; the document only says which kind a request needs'
    warnings.add(text, label, true)
  }
  return { ...request, label, address, parameters, proofs }
}

/** "https://a.b" with "/v1/pets" is the place that others call "{{baseUrl}}/pets". */
function underSharedBases(requests: readonly PlacedRequest[]): PlacedRequest[] {
  const servers = new Map(
    requests.flatMap(({ address: { server } }) => (server ? [[server.url!, server]] : [])),
  )
  // No known server is longer than this, so the search below can stop there.
  const longest = [...servers.keys()].reduce((most, { length }) => Math.max(most, length), 0)
  return requests.map((request) => {
    const { server, path } = request.address
    if (!server) return request
    const whole = server.url + path
    let end = server.url!.length
    do end = whole.indexOf('/', end + 1)
    while (end > 0 && end <= longest && !servers.has(whole.slice(0, end)))
    const base = end > 0 && end <= longest && servers.get(whole.slice(0, end))
    return base
      ? { ...request, address: { ...request.address, server: base, path: whole.slice(end) } }
      : request
  })
}

function usableMethod({ method, label }: PlacedRequest, warnings: Warnings): string {
  if (isMethodToken(method)) return method.toUpperCase()
  warnings.add('Unusable methods were replaced by GET', label)
  return 'GET'
}

/** It stands for the whole document. */
function mostFrequentServer(requests: readonly PlacedRequest[]): Server | undefined {
  const servers = requests.flatMap(({ address: { server } }) => (server ? [server] : []))
  const groups = [...groupBy(servers, ({ url }) => url).values()]
  // Sorting keeps the order of equals, so in a tie the server that came first wins. Without any
  // server the result is undefined.
  return groups.sort((a, b) => b.length - a.length)[0]?.[0]
}

function operationOf(
  path: string,
  group: readonly PlacedRequest[],
  main: Server | undefined,
  security: Operation['security'],
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): Operation {
  const [first] = group as [PlacedRequest]
  const folders = unique(group.flatMap(({ folder }) => folder ?? []))
  const servers = [
    ...new Map(group.flatMap(({ address: { server } }) => (server ? [[server.url, server]] : []))).values(),
  ]
  // One other server is enough to list them all, the main one included, because an operation's
  // servers replace those of the document.
  const isElsewhere = servers.some(({ url }) => url !== main?.url)
  const parameters = parametersOf(path, group, variables)
  const { requestBody, extensions } = bodyOf(group, variables, warnings)
  // A single request keeps its own description; several are listed with theirs.
  const description = group.length > 1 ? listOf(group, path) : first.description
  return {
    ...(folders.length > 0 && { tags: folders }),
    summary: withoutSecrets(first.label),
    ...(description && { description: withoutSecrets(description) }),
    ...(isElsewhere && { servers }),
    ...(parameters.length > 0 && { parameters }),
    ...(requestBody && { requestBody }),
    responses: responsesOf(group) as Record<string, Response>,
    ...(security && { security }),
    ...(first.order !== undefined && { 'x-order': first.order }),
    ...extensions,
  }
}

/** Every request stays findable by its name, with the values that it sends. */
const listOf = (group: readonly PlacedRequest[], path: string): string =>
  group
    .map((request, index) => {
      const values = valuesText(request, path)
      // Copies of a request have the description of the first.
      const isKnown = group.slice(0, index).some((other) => other.description === request.description)
      // Two spaces keep further lines of a description within their list item in Markdown.
      const description = isKnown ? undefined : request.description?.replace(/\n/g, '\n  ')
      return `- **${request.label}**${values && ` (${values})`}${description ? `: ${description}` : ''}`
    })
    .join('\n')

function securityOf(group: readonly PlacedRequest[], schemes: Map<string, JsonObject>) {
  // Each request gives one requirement, and different ones become alternatives. An empty one
  // beside others stays, which in OpenAPI means that it also works without credentials. If all are
  // empty, the group has no security of its own.
  const requirements = group.map(({ proofs }) => requirementOf(proofs, schemes))
  const distinct = [
    ...new Map(requirements.map((requirement) => [JSON.stringify(requirement), requirement])).values(),
  ]
  return distinct.some((requirement) => Object.keys(requirement).length > 0) ? distinct : undefined
}

/**
 * All credentials of one request share an object, since they are needed together.
 */
const requirementOf = (proofs: readonly SourceAuth[], schemes: Map<string, JsonObject>) =>
  Object.fromEntries(proofs.map((proof) => [nameOf(proof, schemes), proof.scopes ?? []]))

/** The name of a scheme in the document, which gets it when it is new. */
function nameOf({ name, scheme }: SourceAuth, schemes: Map<string, JsonObject>): string {
  // A name is taken only when another scheme has it. The same scheme finds its name again, so
  // requests with equal credentials share one entry.
  const isOther = (key: string) =>
    schemes.has(key) && JSON.stringify(schemes.get(key)) !== JSON.stringify(scheme)
  const key = uniqueName(name.replace(/[^\w.-]+/g, '_'), isOther)
  schemes.set(key, scheme)
  return key
}

/**
 * A set keeps the order in which items first came.
 */
const unique = <Item>(items: readonly Item[]): Item[] => [...new Set(items)]
