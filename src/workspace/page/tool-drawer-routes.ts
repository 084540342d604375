import { lazy } from 'react'

/** The tools that slide over the workspace; the title is the text "shell.drawer.<titleKey>". */
export const TOOL_DRAWER_ROUTES = [
  { path: '/mcp', titleKey: 'mcp', Body: lazy(() => import('../../tools/mcp-tool-body')) },
  { path: '/mock', titleKey: 'mock', Body: lazy(() => import('../../tools/mock-tool-body')) },
  { path: '/docs', titleKey: 'docs', Body: lazy(() => import('../../reference/docs-tool/docs-tool-body')) },
  {
    path: '/models',
    titleKey: 'dataModel',
    Body: lazy(() => import('../../datamodel/data-model-tool-body')),
  },
] as const
