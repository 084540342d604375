// Plain JavaScript, so that it also runs as a program of its own: see mcp-program.mjs.
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import {
  CallToolRequestSchema,
  ErrorCode,
  GetPromptRequestSchema,
  ListPromptsRequestSchema,
  ListResourcesRequestSchema,
  ListResourceTemplatesRequestSchema,
  ListToolsRequestSchema,
  McpError,
  ReadResourceRequestSchema,
} from '@modelcontextprotocol/sdk/types.js'

const inputSchema = {
  type: 'object',
  properties: { text: { $ref: '#/$defs/text' }, after: { $ref: '#' } },
  required: ['text'],
  $defs: { text: { type: 'string', minLength: 1 } },
}

/** Two pages of tools, a resource, a template, and prompts that it fails to list. */
export function createMcpServer() {
  const server = new Server(
    { name: 'Echo', version: '1.2.3' },
    { capabilities: { tools: {}, resources: {}, prompts: {}, logging: {} } },
  )
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) =>
    params?.cursor
      ? { tools: [{ name: 'fail', inputSchema: { type: 'object' } }] }
      : {
          tools: [{ name: 'echo', title: 'Echo', description: 'Says it again.', inputSchema }],
          nextCursor: 'two',
        },
  )
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { sendNotification }) => {
    const { name, arguments: given } = params
    if (name !== 'echo') throw new McpError(ErrorCode.InvalidParams, `There is no tool "${name}"`)
    // On the line of the call, so that it comes before the answer.
    await sendNotification({ method: 'notifications/message', params: { level: 'info', data: 'echoing' } })
    return { content: [{ type: 'text', text: given?.text ?? '' }] }
  })
  server.setRequestHandler(ListResourcesRequestSchema, () => ({
    resources: [{ name: 'notes', uri: 'memo://notes' }],
  }))
  server.setRequestHandler(ListResourceTemplatesRequestSchema, () => ({
    resourceTemplates: [{ name: 'note', uriTemplate: 'memo://notes/{id}' }],
  }))
  server.setRequestHandler(ReadResourceRequestSchema, ({ params: { uri } }) => ({
    contents: [{ uri, text: 'Milk' }],
  }))
  server.setRequestHandler(ListPromptsRequestSchema, () => {
    throw new McpError(ErrorCode.InternalError, 'No prompts today')
  })
  server.setRequestHandler(GetPromptRequestSchema, () => ({ messages: [] }))
  return server
}
