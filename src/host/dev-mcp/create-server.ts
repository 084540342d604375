/*
 * Offers the tools of several lists as one MCP server. Schemas and list are built once, when the
 * module loads. A call then finds its tool by name, has its arguments checked against the schema
 * that clients were shown, runs the tool with the shared context and takes the secrets out of the
 * resulting texts. What fails on the way becomes an answer marked as an error, which the agent can
 * read.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { version } from '../../../package.json'
import { errorText } from '../../base/error-text'
import { asRedacted } from '../../openapi/secrets/stand-in'
import { problemsIn } from './problems-in'
import type { Tool, ToolContext } from './tool'
import { codeTools } from './tools/code-tools'
import { dataModelTools } from './tools/data-model-tools'
import { mockTools } from './tools/mock-tools'
import { requestTools } from './tools/request-tools'
import { scenarioTools } from './tools/scenario-tools'
import { specTools } from './tools/spec-tools'

/**
 * Names must differ across these lists, since a call gets the first tool that has the name.
 */
const tools = [...specTools, ...requestTools, ...scenarioTools, ...mockTools, ...dataModelTools, ...codeTools]

const inputSchema = ({ parameters, required = [] }: Tool) => ({
  type: 'object' as const,
  properties: parameters,
  required,
  additionalProperties: false,
})

const schemaOf = new Map(tools.map((tool) => [tool, inputSchema(tool)]))

/**
 * Both hints are told even when they are false, because a client may take a missing
 * destructiveHint for true. A tool with another effect than these two gets false for both.
 */
const listed = tools.map((tool) => ({
  name: tool.name,
  description: tool.description,
  inputSchema: schemaOf.get(tool)!,
  annotations: { readOnlyHint: tool.effect === 'reads', destructiveHint: tool.effect === 'destroys' },
}))

/** The server that agents talk to, whatever way they came. */
export function createDevMcpServer(context: ToolContext): Server {
  const server = new Server(
    { name: 'korrindal-dev', version },
    {
      capabilities: { tools: {} },
      instructions:
        'Tools around one API document: read it, call its backend, test both against each other, also in scenarios of several requests, and mock it. Begin with spec_overview.',
    },
  )
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: listed }))
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    try {
      const tool = tools.find(({ name }) => name === params.name)
      if (!tool) throw new Error(`There is no tool "${params.name}".`)
      const args = params.arguments ?? {}
      const problems = problemsIn(args, schemaOf.get(tool)!)
      if (problems.length > 0) throw new Error(`${tool.name}: ${problems.join('; ')}.`)
      const result = await tool.run(args, context, signal)
      // A list of strings becomes one text block each, and other results become a single block of
      // JSON.
      const texts = isTexts(result) ? result : [JSON.stringify(result)]
      // If the secrets cannot be read, the error is answered in place of the result.
      const secrets = await context.specification.secrets()
      return { content: texts.map((text) => ({ type: 'text', text: secrets.without(text, asRedacted) })) }
    } catch (error) {
      return { isError: true, content: [{ type: 'text', text: errorText(error) }] }
    }
  })
  return server
}

const isTexts = (result: unknown): result is string[] =>
  Array.isArray(result) && result.every((each) => typeof each === 'string')
