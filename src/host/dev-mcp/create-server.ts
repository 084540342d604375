import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import type { ValidateFunction } from 'ajv'
import { version } from '../../../package.json'
import { errorText } from '../../base/error-text'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'
import type { Tool, ToolContext } from './tool'
import { codeTools } from './tools/code-tools'
import { dataModelTools } from './tools/data-model-tools'
import { laterTools } from './tools/later-tools'
import { mockTools } from './tools/mock-tools'
import { requestTools } from './tools/request-tools'
import { scenarioTools } from './tools/scenario-tools'
import { specTools } from './tools/spec-tools'

const tools = [
  ...specTools,
  ...requestTools,
  ...scenarioTools,
  ...mockTools,
  ...dataModelTools,
  ...codeTools,
  ...laterTools,
]

const inputSchema = ({ parameters, required = [] }: Tool) => ({
  type: 'object' as const,
  properties: parameters,
  required,
  additionalProperties: false,
})

const listed = tools.map((tool) => ({
  name: tool.name,
  description: tool.description,
  inputSchema: inputSchema(tool),
  annotations: { readOnlyHint: tool.effect === 'reads', destructiveHint: tool.effect === 'destroys' },
}))

/** The server that agents talk to, whatever way they came. */
export function createDevMcpServer(context: ToolContext): Server {
  const server = new Server(
    { name: 'korrindal-dev', version },
    {
      capabilities: { tools: {} },
      instructions:
        'Tools around one API document: read it, call its backend, test both against each other, and mock it. Begin with spec_overview.',
    },
  )
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: listed }))
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    try {
      const tool = tools.find(({ name }) => name === params.name)
      if (!tool) throw new Error(`There is no tool "${params.name}".`)
      const args = params.arguments ?? {}
      refuseWrongArguments(tool, args)
      const result = await tool.run(args, context, signal)
      const texts = isTexts(result) ? result : [JSON.stringify(result)]
      return { content: texts.map((text) => ({ type: 'text', text })) }
    } catch (error) {
      return { isError: true, content: [{ type: 'text', text: errorText(error) }] }
    }
  })
  return server
}

const isTexts = (result: unknown): result is string[] =>
  Array.isArray(result) && result.every((each) => typeof each === 'string')

const checks = new Map<Tool, ValidateFunction>()

function refuseWrongArguments(tool: Tool, args: unknown): void {
  const check = checks.get(tool) ?? createSchemaValidator().compile(inputSchema(tool))
  checks.set(tool, check)
  if (check(args)) return
  const problems = check.errors!.map(({ instancePath, message, params }) => {
    const unknown = params.additionalProperty ? `: ${params.additionalProperty}` : ''
    return `${instancePath.slice(1) || 'arguments'} ${message}${unknown}`
  })
  throw new Error(`${tool.name}: ${problems.join('; ')}.`)
}
