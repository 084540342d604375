import type { ReactNode } from 'react'
import { Bot, Database, FileText, FlaskConical, Server } from '../ui-kit/icons'
import { type LazyView, lazyView } from '../ui-kit/lazy-view'

export interface ToolPage {
  path: string
  /** Names its texts: "shell.tools.<name>" in the sidebar, "shell.drawer.<name>" as the drawer's title. */
  name: string
  icon: ReactNode
  /** Slides over the workspace; the debugger alone has a place of its own there. */
  Body?: LazyView<object>
  /** What it reports is of no use while nobody looks. */
  restsWhileHidden?: true
}

/** The tools around a document: routes, sidebar and drawer all read this table. */
export const toolPages: ToolPage[] = [
  { path: '/mcp', name: 'mcp', icon: <Bot />, Body: lazyView(() => import('../tools/mcp/mcp-tool-body')) },
  { path: '/test', name: 'test', icon: <FlaskConical /> },
  {
    path: '/docs',
    name: 'docs',
    icon: <FileText />,
    Body: lazyView(() => import('./docs-page')),
  },
  {
    path: '/mock',
    name: 'mock',
    icon: <Server />,
    Body: lazyView(() => import('../tools/mock/mock-tool-body')),
    restsWhileHidden: true,
  },
  {
    path: '/models',
    name: 'dataModel',
    icon: <Database />,
    Body: lazyView(() => import('../datamodel/data-model-tool-body')),
  },
]
