/*
 * Opens a short MCP session over HTTP to learn which tools, resources and prompts a server has.
 * After the handshake, `listCapabilities` walks a table of list methods page by page and gathers
 * the entries in one array, their schemas passed through one shared filler. A list that fails
 * becomes a warning, while a failed connection rejects the whole call.
 */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import {
  ListPromptsResultSchema,
  ListResourcesResultSchema,
  ListResourceTemplatesResultSchema,
  ListToolsResultSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../base/error-text'
import type { DiscoverOptions } from '../../../bridge/services/discovery'
import type { Schema } from '../../../openapi/document'
import type { DiscoveryResult, McpCapability } from '../../../request/model/discovery-result'
import type { Routed } from '../../../request/model/transport-options'
import { connectMcp, httpTransport } from './connect-mcp'
import { schemaFiller } from './self-contained'

/** A server that always names a next page would keep us for ever. */
const mostPages = 100
/**
 * Bounds one message in bytes, so the pages of a list are measured one by one and not as a sum.
 */
const largestList = 32 * 1024 * 1024

type McpServer = Extract<DiscoverOptions, { endpoint: string }>

export async function discoverMcp(server: Routed<McpServer>, stopped: AbortSignal): Promise<DiscoveryResult> {
  const done = new AbortController()
  const transport = await httpTransport({ ...server, maxResponseSize: largestList })
  try {
    // Either signal closes the client: the caller's, or our own once the lists are read.
    const client = await connectMcp(transport, AbortSignal.any([stopped, done.signal]))
    const { name = '', version = '' } = client.getServerVersion() ?? {}
    return {
      ...(await listCapabilities(client)),
      serverInfo: { name, version },
      protocolVersion: transport.protocolVersion,
    }
  } finally {
    // Runs on success and failure alike. Nothing waits for the farewell to the server, so the
    // result is not held up by it.
    done.abort()
  }
}

/**
 * One offer, 'resources', stands for two lists. Templates count as resources too, and differ by
 * having a `uriTemplate` in place of a `uri`.
 */
const lists = [
  { offer: 'tools', method: 'tools/list', schema: ListToolsResultSchema, member: 'tools', kind: 'tool' },
  {
    offer: 'resources',
    method: 'resources/list',
    schema: ListResourcesResultSchema,
    member: 'resources',
    kind: 'resource',
  },
  {
    offer: 'resources',
    method: 'resources/templates/list',
    schema: ListResourceTemplatesResultSchema,
    member: 'resourceTemplates',
    kind: 'resource',
  },
  {
    offer: 'prompts',
    method: 'prompts/list',
    schema: ListPromptsResultSchema,
    member: 'prompts',
    kind: 'prompt',
  },
] as const

async function listCapabilities(client: Client): Promise<Pick<DiscoveryResult, 'capabilities' | 'warnings'>> {
  const offered = client.getServerCapabilities() ?? {}
  const capabilities: McpCapability[] = []
  const warnings: string[] = []
  const filled = schemaFiller()
  for (const { offer, method, schema, member, kind } of lists) {
    // What the server does not offer is not asked for, and gives no warning.
    if (!offered[offer]) continue
    try {
      let cursor: string | undefined
      let pages = 0
      do {
        // The client's own lists would compile the schemas of a stranger.
        const page = await client.request({ method, params: { cursor } }, schema)
        const entries = (page as unknown as Record<string, Omit<McpCapability, 'kind'>[]>)[member] ?? []
        // Entries are added page by page, so if the third page fails, those of the first two stay.
        capabilities.push(...entries.map((entry) => describe(kind, filled, entry)))
        cursor = page.nextCursor
      } while (cursor && ++pages < mostPages)
    } catch (error) {
      // One refused list leaves the others.
      warnings.push(`The server did not answer ${method}: ${errorText(error)}`)
    }
  }
  return { capabilities, warnings }
}

const describe = (
  kind: McpCapability['kind'],
  filled: (schema: Schema) => Schema,
  { name, title, description, uri, uriTemplate, inputSchema, outputSchema }: Omit<McpCapability, 'kind'>,
): McpCapability => ({
  kind,
  name,
  title,
  description,
  uri,
  uriTemplate,
  inputSchema: inputSchema && filled(inputSchema),
  outputSchema: outputSchema && filled(outputSchema),
})
