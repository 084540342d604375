/*
 * Answers the model's questions about the current API document and changes nothing in it. A call
 * begins with readSpec from its context, which gives the text, the parsed document and the
 * inventory of its operations; the tools that work from the inventory fail with the same message
 * when there is none. Searches and lists share one selection from the inventory, while a single
 * operation is built from the text and a schema is taken from the parsed document. What the model
 * reads goes into output, and a card for the user travels beside it. Nothing is kept between
 * calls.
 */
import { clipped } from '../../base/clipped'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import type { ListedOperation } from '../../chat/model/cards'
import { parseTarget } from '../../chat/model/proposal/focused-scope'
import { ownMember } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import type { ApiInventory, InventoryEndpoint } from '../../openapi/inventory/api-inventory'
import { lineOf } from '../../openapi/inventory/digest'
import {
  didYouMeanHint,
  findEndpointCandidates,
  resolveEndpointRef,
} from '../../openapi/inventory/match-endpoint'
import { findEndpoints } from '../../openapi/inventory/question-digest'
import { formatOperationRef } from '../../openapi/operation-ref'
import { serversOf } from '../../openapi/reading/servers'
import { publicPart } from '../../openapi/secrets/document'
import { buildTargetContext } from '../context/target-context'
import {
  type AssistantTool,
  emptyToolParameters,
  parametersOf,
  toolFailure,
  toolText,
  trimmedArgument,
} from './assistant-tool'
import { longestResult } from './long-results'

/**
 * The first limits the card and the refs that go with it, the second the search results for the
 * model. Both cut the lists alone: the counts beside them are taken before the cut.
 */
const mostListed = 120
const mostFound = 60
export const notParseable = 'The current document is not a parseable OpenAPI spec.'

/**
 * An absent or empty operationId or summary leaves its key out altogether, so a card can test for
 * the key.
 */
const describeOperation = (endpoint: InventoryEndpoint): ListedOperation => {
  const { id, method, path, operationId, summary, tags, protocol, secured } = endpoint
  return {
    ref: id,
    method,
    path,
    ...(operationId && { operationId }),
    ...(summary && { summary }),
    tags,
    protocol,
    secured,
  }
}

const search = {
  type: 'string',
  description:
    'Words of what is looked for, in the language of the document: of summaries, paths, names and tags. Translate the words of the user.',
}

/** All of them, or those that a search finds. */
function operationsFor(inventory: ApiInventory, args: JsonObject): InventoryEndpoint[] {
  // Without words this is the inventory's own array and not a copy, so callers must not sort or
  // change it in place. They slice and map, which make new arrays.
  const words = trimmedArgument(args.search)
  return words ? findEndpoints(inventory, words) : inventory.endpoints
}

/** Each in a line; where there are too many to be read at once, the paths with their methods alone. */
function listOperations(inventory: ApiInventory, args: JsonObject) {
  const found = operationsFor(inventory, args)
  const count = inventory.endpoints.length
  const isSearch = trimmedArgument(args.search) !== undefined
  if (isSearch) {
    // Sent just when nothing was found. The tags are clipped, as a large document can have enough
    // of them to fill the answer.
    const hint = `None of ${count} operations has these words. Try others, in the language of the document; its tags are: ${clipped(inventory.tags.join(', '), 1500)}`
    // count is the size of the document and found the number of matches before the cut: with 75
    // matches, found is 75 and operations has 60 lines.
    return {
      count,
      found: found.length,
      operations: found.slice(0, mostFound).map(lineOf),
      ...(found.length === 0 && { hint }),
    }
  }
  const lines = found.map(lineOf)
  // The sum is of the bare lines, without the quotes and commas that JSON puts around them. The
  // fifth that is left free has to hold those and the count.
  if (lines.join('').length < longestResult * 0.8) return { count, operations: lines }
  const paths = new Map<string, string[]>()
  // A Map keeps the order in which paths first appear, and methods gather behind their path: GET
  // and COPY on /pets/{petId} become "/pets/{petId}: GET COPY".
  for (const { path, method } of found) paths.set(path, [...(paths.get(path) ?? []), method])
  const hint =
    'This is every operation, by path and without summaries. To find one by what it does, call this tool again with "search".'
  return { count, hint, operations: [...paths].map(([path, methods]) => `${path}: ${methods.join(' ')}`) }
}

/** Of thousands, those that have a piece of the name. */
function likeliest(names: string[], wanted: string): string[] {
  // Runs of at least three ASCII letters or digits, in lower case: "Pet-Item_v2" gives "pet" and
  // "item", and "v2" is too short. A name without such a run has no match, hence the empty list in
  // place of null.
  const pieces = wanted.toLowerCase().match(/[a-z\d]{3,}/g) ?? []
  const isLike = (name: string) => pieces.some((piece) => name.toLowerCase().includes(piece))
  // This sorts and does not filter: similar names come first, then the others in their old order.
  // So the model gets up to 30 names even if none is similar.
  return [...names.filter(isLike), ...names.filter((name) => !isLike(name))].slice(0, 30)
}

/** "METHOD /path" as the document has it, else as the model wrote it. */
export function operationRefOf(given: string, inventory?: ApiInventory): string | undefined {
  // The inventory goes first, since it knows operationIds and paths with values filled in: "get
  // /pets/42" can become "GET /pets/{petId}". The fallback merely has the right form and may name
  // an operation that does not exist, so callers must still look it up. White space in the path
  // rules out a sentence that happens to parse.
  const place = parseTarget(given)
  return (
    (inventory && resolveEndpointRef(inventory, given)) ??
    (place && !/\s/.test(place.path) ? formatOperationRef(place.method, place.path) : undefined)
  )
}

/**
 * Similar operations can be suggested just when there is an inventory to search.
 */
export const noSuchOperation = (ref: string, inventory?: ApiInventory): string =>
  `Operation ${ref} does not exist in the current document.${inventory ? didYouMeanHint(findEndpointCandidates(inventory, ref)) : ''}`

/** What the model can look up in the document that the conversation is about. */
export const documentTools: AssistantTool[] = [
  {
    id: 'spec.overview',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Reads the overview of the current document: title, version, protocols, endpoint and schema counts, tags, servers, security. For questions about the whole API.',
    async run(_, { readSpec }) {
      const { document, inventory } = await readSpec()
      if (!inventory) return toolFailure('Read spec overview', notParseable)
      // The endpoints and the digest would be far too long for an overview. The rest is passed on
      // as it is, so a field that is added to the inventory reaches the model without a change
      // here.
      const { endpoints: _endpoints, digest: _digest, ...overview } = inventory
      const servers = isRecord(document) ? serversOf(document).map(({ url }) => url) : []
      return {
        ok: true,
        label: toolText('spec.readOverview'),
        output: { ...overview, servers },
      }
    },
  },
  {
    id: 'spec.listOperations',
    risk: 'read',
    argsHint: '{ "search"?: "delete label issue" }',
    parameters: parametersOf({ search }),
    description:
      'Lists operations as "METHOD /path" with their summaries: all of them, or with "search" those that have these words, the best first. Use it to locate endpoints and to answer questions about coverage. In a large document search first.',
    async run(args, { readSpec }) {
      const { inventory } = await readSpec()
      if (!inventory) return toolFailure('List operations', notParseable)
      const output = listOperations(inventory, args)
      // A search result has both numbers, and the label must tell the matches and not the size of
      // the document.
      const count = 'found' in output ? output.found : output.count
      return { ok: true, label: toolText('spec.listedOperations', { count }), output }
    },
  },
  {
    id: 'spec.presentOperations',
    risk: 'read',
    argsHint: '{ "search"?: "labels" }',
    parameters: parametersOf({ search }),
    description:
      'Shows the user a read-only list card of every operation, or with "search" of those that have these words, with method, path and real summary. Use it when the user asks to list, show or browse the APIs, endpoints or operations, never a data-table card: that is only for editable test data or sample rows. The host renders the card, so do not repeat the whole list in the message.',
    async run(args, { readSpec }) {
      const { inventory } = await readSpec()
      if (!inventory) return toolFailure('Present operations', notParseable)
      const found = operationsFor(inventory, args)
      // Zero or less when everything fits, and then the key is left out. For 125 operations it is
      // 5, while the label says 120 and count stays 125.
      const truncated = found.length - mostListed
      const operations = found.slice(0, mostListed).map(describeOperation)
      const counts = { count: found.length, ...(truncated > 0 && { truncated }) }
      // The model gets references to work with, and the card has the paths and summaries for the
      // user. The same counts go to both, so that what the model says agrees with what the user
      // sees.
      return {
        ok: true,
        label: toolText('spec.presentedOperations', { count: operations.length }),
        output: { presented: true, refs: operations.map(({ ref }) => ref), ...counts },
        card: { type: 'operation-list', title: toolText('spec.operationsTitle'), operations, ...counts },
      }
    },
  },
  {
    id: 'spec.getOperation',
    risk: 'read',
    argsHint: '{ "ref": "GET /pets/{petId}" }',
    parameters: parametersOf(
      { ref: { type: 'string', description: 'Operation reference: "METHOD /path".' } },
      'ref',
    ),
    description:
      'Reads the full current definition of one operation (parameters, requestBody, responses, security) with every schema that it references. Call it before you edit or test an operation whose exact shape you do not see in full.',
    async run(args, { readSpec }) {
      const given = trimmedArgument(args.ref) ?? ''
      const { text: specText, inventory } = await readSpec()
      // Unlike the tools above, this one goes on without an inventory: a reference in the right
      // form is then looked up in the text itself.
      const ref = operationRefOf(given, inventory)
      if (!ref) return toolFailure('Read operation', 'Argument "ref" must look like "GET /pets/{petId}".')
      const output = buildTargetContext(specText, ref, longestResult * 0.8)
      // Names the operation as the model wrote it, so that it can recognise its own argument; the
      // label has the resolved form.
      if (!output) return toolFailure(`Read ${ref}`, noSuchOperation(given, inventory))
      return { ok: true, label: toolText('spec.readRef', { ref }), output }
    },
  },
  {
    id: 'spec.getSchema',
    risk: 'read',
    argsHint: '{ "name": "Pet" }',
    parameters: parametersOf(
      { name: { type: 'string', description: 'Its name under components.schemas.' } },
      'name',
    ),
    description: 'Reads one component schema by name, with its properties, required fields and descriptions.',
    async run(args, { readSpec }) {
      const name = trimmedArgument(args.name)
      if (!name) return toolFailure('Read schema', 'Argument "name" is required.')
      const { document } = await readSpec()
      // Own members alone count at each step, otherwise a name such as "constructor" would be
      // found on the prototype.
      const schemas = recordOf(ownMember(ownMember(document, 'components'), 'schemas'))
      const schema = ownMember(schemas, name)
      if (!isRecord(document) || !schema) {
        // Also reached when the document could not be parsed; without any names the hint is
        // dropped.
        const names = likeliest(Object.keys(schemas), name)
        const hint = names.length > 0 ? ` Available: ${names.join(', ')}` : ''
        return toolFailure(`Read schema ${name}`, `Schema "${name}" does not exist.${hint}`)
      }
      // Secrets are taken out of the schema before it becomes text. exactJson then writes numbers
      // with the digits of the document, which JSON.stringify would round when they are very
      // large.
      const output = exactJson({ name, schema: publicPart(schema) }, document, 2)
      return { ok: true, label: toolText('spec.readSchema', { name }), output }
    },
  },
]
