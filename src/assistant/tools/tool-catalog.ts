import type { AssistantTool } from './assistant-tool'
import { clientCodeTool } from './client-code-tool'
import { databaseTools } from './database-tools'
import { datamodelTools } from './datamodel-tools'
import { documentTools } from './document-tools'
import { environmentTools } from './environment-tools'
import { fileTools } from './file-tools'
import { externalLinkTools, officialLinkTools } from './link-tools'
import { qualityTools } from './quality-tools'
import { settingsTools } from './settings-tools'
import { terminalTools } from './terminal-tools'
import { themeTools } from './theme-tools'
import { variableTools } from './variable-tools'

/** All that the model may ask for, in the order in which it reads them. */
export const assistantToolCatalog: readonly AssistantTool[] = [
  ...qualityTools,
  ...documentTools,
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

const lineOf = ({ id, argsHint, risk, description }: AssistantTool): string =>
  `- ${id} ${argsHint} [${risk}] — ${description}`

/** The tools in words. */
export const toolManifest = (tools = assistantToolCatalog): string =>
  [
    'You may call these host tools to read the exact current state before you answer or propose an edit. The host checks and runs every call; it can run nothing else.',
    '[read] tools run at once, and their result comes back to you. [write] and [danger] tools do not run by themselves: the host shows the user a confirmation card. Request one at most once, finish your turn, and never claim that the action is done before the user has approved it.',
    ...tools.map(lineOf),
  ].join('\n')

/** The same as function tools. */
export const buildFunctionTools = (tools = assistantToolCatalog) =>
  tools.map(({ id, description, parameters }) => ({
    type: 'function',
    function: { name: id, description, parameters },
  }))
