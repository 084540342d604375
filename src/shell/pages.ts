import { lazy } from 'react'

export const loadWorkspacePage = () => import('../workspace')

export const StartPage = lazy(async () => ({ default: (await import('./start/start-page')).StartPage }))
export const QualityPage = lazy(async () => ({
  default: (await import('../review/quality-page')).QualityPage,
}))
export const WorkspacePage = lazy(async () => ({ default: (await loadWorkspacePage()).WorkspacePage }))

/** The workspace page picks its tool by the path. */
export const workspacePaths = ['/spec', '/docs', '/test', '/mcp', '/mock', '/environment', '/models']
