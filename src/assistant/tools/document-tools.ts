import { cutOff } from '../../base/clipped'
import { isFilled, isRecord, listOf, recordOf } from '../../base/record'
import type { ListedOperation } from '../../chat/model/cards'
import { parseTarget } from '../../chat/model/proposal/focused-scope'
import { ownMember } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import type { ApiInventory, InventoryEndpoint } from '../../openapi/inventory/api-inventory'
import {
  didYouMeanHint,
  findEndpointCandidates,
  resolveEndpointRef,
} from '../../openapi/inventory/match-endpoint'
import { formatOperationRef } from '../../openapi/operation-ref'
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

const mostListed = 120
const longestSchema = 16_000
export const notParseable = 'The current document is not a parseable OpenAPI spec.'

const describeOperation = (endpoint: InventoryEndpoint): ListedOperation => {
  const { id, method, path, operationId, summary, tags, protocol, secured } = endpoint
  return {
    ...{ ref: id, method, path },
    ...(operationId && { operationId }),
    ...(summary && { summary }),
    ...{ tags, protocol, secured },
  }
}

function listOperations({ endpoints }: ApiInventory) {
  const truncated = endpoints.length - mostListed
  return {
    operations: endpoints.slice(0, mostListed).map(describeOperation),
    count: endpoints.length,
    ...(truncated > 0 && { truncated }),
  }
}

/** "METHOD /path" as the document has it, else as the model wrote it. */
export function operationRefOf(given: string, inventory?: ApiInventory): string | undefined {
  const place = parseTarget(given)
  return (
    (inventory && resolveEndpointRef(inventory, given)) ??
    (place && !/\s/.test(place.path) ? formatOperationRef(place.method, place.path) : undefined)
  )
}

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
      const { endpoints: _endpoints, digest: _digest, ...overview } = inventory
      const servers = listOf(recordOf(document).servers).map((server) => ownMember(server, 'url'))
      return {
        ok: true,
        label: toolText('spec.readOverview'),
        output: { ...overview, servers: servers.filter(isFilled) },
      }
    },
  },
  {
    id: 'spec.listOperations',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Lists every operation as "METHOD /path" with summary, tags and protocol. Use it to locate endpoints and to answer questions about coverage.',
    async run(_, { readSpec }) {
      const { inventory } = await readSpec()
      if (!inventory) return toolFailure('List operations', notParseable)
      const { operations, ...counts } = listOperations(inventory)
      const output = { operations: operations.map(({ method, path, ...told }) => told), ...counts }
      return { ok: true, label: toolText('spec.listedOperations', { count: operations.length }), output }
    },
  },
  {
    id: 'spec.presentOperations',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Shows the user a read-only list card of every operation with method, path and real summary. Use it when the user asks to list, show or browse the APIs, endpoints or operations, never a data-table card: that is only for editable test data or sample rows. The host renders the card, so do not repeat the whole list in the message.',
    async run(_, { readSpec }) {
      const { inventory } = await readSpec()
      if (!inventory) return toolFailure('Present operations', notParseable)
      const { operations, ...counts } = listOperations(inventory)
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
      const ref = operationRefOf(given, inventory)
      if (!ref) return toolFailure('Read operation', 'Argument "ref" must look like "GET /pets/{petId}".')
      const output = buildTargetContext(specText, ref)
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
      const schemas = recordOf(ownMember(ownMember(document, 'components'), 'schemas'))
      const schema = ownMember(schemas, name)
      if (!isRecord(document) || !schema) {
        const names = Object.keys(schemas).slice(0, 30)
        const hint = names.length > 0 ? ` Available: ${names.join(', ')}` : ''
        return toolFailure(`Read schema ${name}`, `Schema "${name}" does not exist.${hint}`)
      }
      const shown = { name, schema: publicPart(schema) }
      const written = JSON.stringify(shown, null, 2)
      const mark = `\n…[truncated ${written.length - longestSchema} characters]`
      const textLength = cutOff(written, longestSchema, mark).length
      const output = exactJson({ ...shown, textLength }, document, 2)
      return { ok: true, label: toolText('spec.readSchema', { name }), output }
    },
  },
]
