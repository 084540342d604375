import type { AssistantTool } from './assistant-tool'
import { clientCodeTool } from './client-code-tool'
import { databaseTools } from './database-tools'
import { datamodelTools } from './datamodel-tools'
import { documentTools } from './document-tools'
import { environmentTools } from './environment-tools'
import { fileTools } from './file-tools'
import { externalLinkTools, officialLinkTools } from './link-tools'
import { moreTool } from './long-results'
import { qualityTools } from './quality-tools'
import { settingsTools } from './settings-tools'
import { terminalTools } from './terminal-tools'
import { themeTools } from './theme-tools'
import { variableTools } from './variable-tools'

/** All that the model may ask for, in the order in which it reads them. */
export const assistantToolCatalog: readonly AssistantTool[] = [
  ...qualityTools,
  ...documentTools,
  moreTool,
  clientCodeTool,
  ...officialLinkTools,
  ...themeTools,
  ...variableTools,
  ...environmentTools,
  ...databaseTools,
  ...datamodelTools,
  ...terminalTools,
  ...settingsTools,
  ...externalLinkTools,
  ...fileTools,
]

const registry = new Map(assistantToolCatalog.map((tool) => [tool.id, tool]))

export const findAssistantTool = (id: string): AssistantTool | undefined => registry.get(id)

/** The mark tells the model which tools wait for the user. */
const markedDescription = ({ risk, description }: Pick<AssistantTool, 'risk' | 'description'>): string =>
  `[${risk}] — ${description}`

/** What a model is told of a tool. */
export type Described = Pick<AssistantTool, 'id' | 'risk' | 'argsHint' | 'parameters' | 'description'>

/** The tools in words. */
export const toolManifest = (tools: readonly Described[] = assistantToolCatalog): string =>
  tools.map(({ argsHint, ...tool }) => `- ${tool.id} ${argsHint} ${markedDescription(tool)}`).join('\n')

/** The same as function tools. */
export const buildFunctionTools = (tools: readonly Described[]) =>
  tools.map((tool) => ({
    type: 'function',
    function: { name: tool.id, description: markedDescription(tool), parameters: tool.parameters },
  }))
