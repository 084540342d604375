import { clipped } from '../../base/clipped'
import { isText, type JsonObject, recordOf } from '../../base/record'
import type { ToolCall } from '../../chat/model/reply/tool-call'
import type { OfferedTools } from '../turn/host-tools-preamble'
import { type AssistantTool, emptyToolParameters, parametersOf } from './assistant-tool'
import { documentTools } from './document-tools'
import { moreTool } from './long-results'
import {
  assistantToolCatalog,
  buildFunctionTools,
  type Described,
  findAssistantTool,
  toolManifest,
} from './tool-catalog'

// To describe every tool takes more room than most questions and their answers. So a request has those in full that it may
// need, and the others by name: a model that wants one uses it by its name, and can ask how.

const usual: ReadonlySet<AssistantTool> = new Set([...documentTools, moreTool])
const longestHint = 120

/** Too many questions have these. */
const common = new Set('get set list run open add app spec show tool name more'.split(' '))

const wordsIn = (text: string): string[] =>
  text
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^\p{L}]+/u)
    .filter((word) => word.length > 2 && !common.has(word))

/** "env" and "variables" are words of "the variable of this environment". */
const isSame = (one: string, other: string): boolean => one.startsWith(other) || other.startsWith(one)

function matchOf(tool: AssistantTool, words: readonly string[]): number {
  const own = wordsIn(`${tool.id} ${tool.argsHint}`)
  return words.filter((word) => own.some((each) => isSame(each, word))).length
}

export function offerTools(question: string, before: string, most: number): OfferedTools {
  const words = [...new Set(wordsIn(question))].slice(0, 200)
  const others = assistantToolCatalog.filter((tool) => !usual.has(tool))
  const matching = others
    .map((tool) => ({
      tool,
      match: before.includes(tool.id) ? Number.POSITIVE_INFINITY : matchOf(tool, words),
    }))
    .filter(({ match }) => match > 0)
    .sort((one, other) => other.match - one.match)
    .slice(0, most)
    .map(({ tool }) => tool)
  const described = assistantToolCatalog.filter((tool) => usual.has(tool) || matching.includes(tool))
  return {
    manifest: toolManifest([...described, describe]),
    functions: buildFunctionTools([...described, describe, call]),
    named: others
      .filter((tool) => !matching.includes(tool))
      .map(({ id, argsHint, risk }) => `- ${id} ${clipped(argsHint, longestHint)} [${risk}]`)
      .join('\n'),
  }
}

const describe: Described = {
  id: 'tools.describe',
  risk: 'read',
  argsHint: '{ "tools": ["theme.set"] }',
  parameters: parametersOf({ tools: { type: 'array', items: { type: 'string' } } }, 'tools'),
  description: 'Tells how the tools of these names are used, of which you only see the names.',
}

/** For services that let a model call no function but those that were described. */
const call: Described = {
  id: 'tools.call',
  risk: 'read',
  argsHint: '{ "tool": "theme.set", "args": { "theme": "dark" } }',
  parameters: parametersOf(
    { tool: { type: 'string' }, args: { ...emptyToolParameters, additionalProperties: true } },
    ...['tool', 'args'],
  ),
  description: 'Uses a tool of which you only see the name. It is then treated like any other.',
}

/** The call that is meant. */
export const meantCall = ({ tool, args }: ToolCall): ToolCall =>
  tool === call.id && isText(args.tool) ? { tool: args.tool, args: recordOf(args.args) } : { tool, args }

export const isForDescriptions = ({ tool }: ToolCall): boolean => tool === describe.id

/** What a model has to know of the tools that it names. */
export function descriptionsOf({ tools }: JsonObject): string {
  const found = [tools].flat().flatMap((id) => findAssistantTool(String(id)) ?? [])
  const inFull = (tool: AssistantTool) =>
    `${toolManifest([tool])} Arguments: ${JSON.stringify(tool.parameters.properties)}`
  return found.map(inFull).join('\n') || 'There are no tools of these names.'
}
